/*
 * Draws a chord as one `<kbd>` per key, parted by spaces; the texts double as React keys, so none
 * may repeat.
 */
import { Fragment } from "react";
import styles from "./key-hint.module.css";

/** Keys that are pressed together. */
export function KeyHint({ keys }: { keys: readonly string[] }) {
  return (
    <span>
      {keys.map((key, at) => (
        <Fragment key={key}>
          {at > 0 && " "}
          <kbd className={styles.key}>{key}</kbd>
        </Fragment>
      ))}
    </span>
  );
}
