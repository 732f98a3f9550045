import type { ReactNode } from "react";
import styles from "./side-panel.module.css";

interface SidePanelProps {
  "aria-label": string;
  /** The line at the top: a title, and `IconButton`s at its end. */
  head?: ReactNode;
  /** Some of it scrolls by itself. */
  children: ReactNode;
}

/** What stands beside the rail. */
export function SidePanel({ head, children, ...rest }: SidePanelProps) {
  return (
    <section {...rest} className={styles.panel}>
      {head && <header>{head}</header>}
      {children}
    </section>
  );
}
