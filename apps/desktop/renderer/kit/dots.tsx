import styles from "./dots.module.css";

/** Something is being written right now. */
export function Dots({ label }: { label: string }) {
  return (
    <span className={styles.dots} role="status" aria-label={label}>
      <i />
      <i className={styles.second} />
      <i className={styles.third} />
    </span>
  );
}
