import type { ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./empty-state.module.css";

interface EmptyStateProps {
  /** What will live here, in one sentence. */
  title: ReactNode;
  /** How it begins. */
  text?: ReactNode;
  /** The first step as a primary `Button`. */
  actions?: ReactNode;
  className?: string;
}

export function EmptyState({ title, text, actions, className }: EmptyStateProps) {
  return (
    <section className={classNames(styles.empty, className)}>
      <i className={styles.mark} />
      <h2>{typeof title === "string" ? inPhrases(title) : title}</h2>
      {text && <p>{text}</p>}
      {actions && <div className={styles.actions}>{actions}</div>}
    </section>
  );
}

/** A line ends at the dash before it ends inside a word. */
const inPhrases = (title: string) => title.split(/(?<=——|— )/).map((phrase) => <span key={phrase}>{phrase}</span>);

/** A page that could not be shown: what happened, what is safe, and a button that tries again. */
export function FailedState({ title, text, actions, className }: EmptyStateProps) {
  return (
    <section className={classNames(styles.empty, styles.failed, className)} role="alert">
      <i className={styles.mark} />
      <h2>{title}</h2>
      {text && <p>{text}</p>}
      {actions && <div className={styles.actions}>{actions}</div>}
    </section>
  );
}
