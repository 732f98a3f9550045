import { useEffect, useState } from "react";
import { desktop } from "../desktop";
import styles from "./title-page.module.css";

const chinese = { name: "泰萨瑞", latinName: "Tessary", tagline: "开源、本地优先的 AI 小说创作 IDE", version: "版本" };
const english = { name: "Tessary", tagline: "Open-source, local-first AI novel-writing IDE", version: "Version" };

/** What the window shows while no work is open. */
export function TitlePage() {
  const [version, setVersion] = useState("");
  useEffect(() => {
    desktop.getAppVersion().then(setVersion);
  }, []);

  const locale = desktop.getLocale();
  const text = { latinName: undefined, ...(locale.startsWith("zh") ? chinese : english) };
  const language = new Intl.DisplayNames(locale, { type: "language" }).of(locale);

  return (
    <main className={styles.page} lang={locale}>
      <header className={styles.title}>
        <h1>{text.name}</h1>
        {text.latinName && <p lang="en">{text.latinName}</p>}
      </header>
      <p className={styles.tagline}>{text.tagline}</p>
      <footer className={styles.colophon}>
        <span>{version && `${text.version} ${version}`}</span>
        <span>{language}</span>
      </footer>
    </main>
  );
}
