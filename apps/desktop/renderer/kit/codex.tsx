import type { ComponentProps, ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./codex.module.css";

interface CodexProps {
  title: ReactNode;
  /** Behind the title: tabs, a search, the button that adds one. */
  tools?: ReactNode;
  /** `FilterChip`s over the list. */
  filters?: ReactNode;
  /** `CodexRow`s; groups of them have an `h2`. */
  list: ReactNode;
  className?: string;
  /** The chosen thing. */
  children: ReactNode;
}

/** A page with a list at the left and the chosen thing beside it. */
export function Codex({ title, tools, filters, list, className, children }: CodexProps) {
  return (
    <div className={classNames(styles.codex, className)}>
      <header className={styles.bar}>
        <h1>{title}</h1>
        {tools}
      </header>
      <div className={styles.cards}>
        {filters && <div className={styles.filters}>{filters}</div>}
        {list}
      </div>
      <div className={styles.chosen}>{children}</div>
    </div>
  );
}

interface CodexRowProps extends Omit<ComponentProps<"button">, "name"> {
  name: ReactNode;
  badges?: ReactNode;
  summary?: ReactNode;
  current: boolean;
}

export function CodexRow({ name, badges, summary, current, className, ...rest }: CodexRowProps) {
  return (
    <button type="button" {...rest} aria-current={current} className={classNames(styles.row, className)}>
      <span>
        <b>{name}</b>
        {badges}
      </span>
      {summary && <small>{summary}</small>}
    </button>
  );
}
