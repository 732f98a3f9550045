import type { ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./diff.module.css";

interface DiffProps {
  /** The file or passage that is compared. */
  name?: ReactNode;
  /** Small buttons behind the name. */
  actions?: ReactNode;
  /** Over the two columns. */
  headings?: readonly [ReactNode, ReactNode];
  /** One column with signs instead of two. */
  unified?: boolean;
  footer?: ReactNode;
  className?: string;
  /** Finished `DiffLine`s; in two columns left and right take turns. */
  children: ReactNode;
}

export function Diff({ name, actions, headings, unified, footer, className, children }: DiffProps) {
  return (
    <div className={classNames(styles.diff, unified && styles.unified, className)}>
      {(name || actions) && (
        <header>
          <span className={styles.name}>{name}</span>
          {actions}
        </header>
      )}
      <div className={styles.lines}>
        {headings?.map((heading, at) => (
          <span key={at === 0 ? "before" : "after"} className={styles.heading}>
            {heading}
          </span>
        ))}
        {children}
      </div>
      {footer && <footer>{footer}</footer>}
    </div>
  );
}

interface DiffLineProps {
  kind?: "removed" | "added";
  number?: number;
  /** Changed words stand in `<del>` and `<ins>`. Without content it is the gap beside a line of the other side. */
  children?: ReactNode;
}

export function DiffLine({ kind, number, children }: DiffLineProps) {
  return (
    <p className={styles.line} data-kind={kind} data-number={number}>
      {children}
    </p>
  );
}
