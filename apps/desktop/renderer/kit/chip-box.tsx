import type { ReactNode } from "react";
import styles from "./chip-box.module.css";
import { classNames } from "./class-names";

interface ChipBoxProps {
  className?: string;
  /** `Chip`s, then a bare `input` or a small button that adds one. */
  children: ReactNode;
}

/** A field that holds several values. */
export function ChipBox({ className, children }: ChipBoxProps) {
  return <div className={classNames(styles.chips, className)}>{children}</div>;
}
