/*
 * Shows the outcome of a test with an icon; a failure is an alert, which screen readers announce
 * at once, a success a status, which waits its turn.
 */
import type { ReactNode } from "react";
import { Icon } from "../../kit/icon";
import styles from "./research-page.module.css";

/** What a test has found out. */
export function ProbeLine({ ok, children }: { ok: boolean; children: ReactNode }) {
  return (
    <p className={ok ? styles.reached : styles.unreached} role={ok ? "status" : "alert"}>
      <Icon name={ok ? "check_circle" : "error"} small />
      {children}
    </p>
  );
}
