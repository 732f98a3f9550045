import { type CSSProperties, createContext, type ReactNode, useContext } from "react";
import styles from "./sample-page.module.css";

const Language = createContext("zh-CN");
export const SampleLanguage = Language.Provider;

/** Takes the Chinese or the English text, by the language of the page. */
export function useSay(): (chinese: string, english: string) => string {
  const locale = useContext(Language);
  return (chinese, english) => (locale.startsWith("zh") ? chinese : english);
}

export function Samples({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.samples}>
      <h2>{title}</h2>
      <div>{children}</div>
    </section>
  );
}

interface StateProps {
  name: string;
  width?: CSSProperties["width"];
  /** Fields and the like take the whole width. */
  fill?: boolean;
  children: ReactNode;
}

export function State({ name, width, fill, children }: StateProps) {
  return (
    <div className={styles.state} style={{ width, justifyItems: fill ? "stretch" : undefined }}>
      <small>{name}</small>
      {children}
    </div>
  );
}
