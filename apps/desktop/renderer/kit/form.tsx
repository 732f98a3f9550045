import type { CSSProperties, ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./form.module.css";

interface FormGridProps {
  className?: string;
  style?: CSSProperties;
  children: ReactNode;
}

/** `Field`s side by side, as many as fit. */
export function FormGrid({ className, style, children }: FormGridProps) {
  return (
    <div className={classNames(styles.form, className)} style={style}>
      {children}
    </div>
  );
}

/** For a `Field` that takes a whole line of its `FormGrid`: `<Field className={wholeLine}>`. */
export const wholeLine = styles.wide;
