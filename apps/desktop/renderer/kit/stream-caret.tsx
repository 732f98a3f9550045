import styles from "./stream-caret.module.css";

/** The end of text that a model is writing. */
export function StreamCaret() {
  return <i className={styles.caret} aria-hidden="true" />;
}
