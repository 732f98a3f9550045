import type { ComponentProps } from "react";
import { classNames } from "./class-names";
import styles from "./in-place.module.css";

/** One line that is edited where it stands: it looks like text until it is touched. It needs an `aria-label`. */
export function InPlaceInput({ className, ...rest }: ComponentProps<"input">) {
  return <input {...rest} className={classNames(styles.inplace, className)} />;
}

/** The same for several lines; it grows with them. */
export function InPlaceText({ className, ...rest }: ComponentProps<"textarea">) {
  return <textarea rows={1} {...rest} className={classNames(styles.inplace, className)} />;
}
