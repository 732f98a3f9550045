import type { ComponentProps } from "react";
import { classNames } from "./class-names";
import styles from "./prose.module.css";

/** Prose of the story, in the author's reading font. Its paragraphs are `<p>`. */
export function Prose({ className, ...rest }: ComponentProps<"div">) {
  return <div {...rest} className={classNames(styles.prose, className)} />;
}
