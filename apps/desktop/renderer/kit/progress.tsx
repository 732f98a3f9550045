import type { CSSProperties } from "react";
import { classNames } from "./class-names";
import styles from "./progress.module.css";

interface ProgressProps {
  /** From 0 to 1; absent while nobody knows how far it is. */
  value?: number;
  "aria-label": string;
  className?: string;
}

/** The words beside it say what is being done and how far: "7 / 11 场". */
export function Progress({ value, "aria-label": label, className }: ProgressProps) {
  const percent = value === undefined ? undefined : Math.round(Math.min(1, Math.max(0, value)) * 100);
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent}
      aria-valuemin={0}
      aria-valuemax={100}
      className={classNames(styles.progress, className)}
      style={percent === undefined ? undefined : ({ "--value": `${percent}%` } as CSSProperties)}
    />
  );
}
