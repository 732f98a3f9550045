import type { ReactNode } from "react";
import styles from "./controls.module.css";

interface SettingsHeaderProps {
  title: ReactNode;
  subtitle?: ReactNode;
  /** Buttons and chips at the end of the line. */
  actions?: ReactNode;
  /** A part of a page's section instead of a section. */
  minor?: boolean;
}

/** Begins a section of a settings page. The rows below it are `SettingRow`s of the kit. */
export function SettingsHeader({ title, subtitle, actions, minor }: SettingsHeaderProps) {
  return (
    <header className={styles.header}>
      <div>
        {minor ? <h3>{title}</h3> : <h2>{title}</h2>}
        {subtitle && <p>{subtitle}</p>}
      </div>
      {actions && <div className={styles.actions}>{actions}</div>}
    </header>
  );
}
