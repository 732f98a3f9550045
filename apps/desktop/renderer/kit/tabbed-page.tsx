import type { ReactNode } from "react";
import styles from "./tabbed-page.module.css";
import { type TabItem, Tabs } from "./tabs";

interface TabbedPageProps<Value extends string> {
  title: string;
  value: Value;
  onValueChange: (value: Value) => void;
  items: readonly TabItem<Value>[];
  /** At the far end of the title's line. */
  actions?: ReactNode;
  /** The chosen place. */
  children: ReactNode;
}

/** A page of several places, which stand beside its title. */
export function TabbedPage<Value extends string>({ title, actions, children, ...tabs }: TabbedPageProps<Value>) {
  return (
    <div className={styles.page}>
      <h1>{title}</h1>
      <Tabs {...tabs} aria-label={title} className={styles.tabs} panelClassName={styles.body}>
        {children}
      </Tabs>
      <div className={styles.actions}>{actions}</div>
    </div>
  );
}
