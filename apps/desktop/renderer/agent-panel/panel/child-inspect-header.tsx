/*
 * Heads the view of a child agent's own conversation with its role, status and elapsed time, and a
 * button back to the parent. Role and time need the background task entry; without it a general
 * label stands in and the time is left out.
 */
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { useMinuteHand } from "../../shell/use-minute-hand";
import { useAppStore } from "../../store/use-app-store";
import { roleLabel } from "../labels/role-label";
import { bgTaskStatusPresentation, elapsedOf, formatElapsed } from "./background-task-rows";
import styles from "./child-inspect-header.module.css";

/** Says that a child agent's own conversation is in view, and leads back. */
export function ChildInspectHeader() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Null for a session that is not a child's, which switches off the lookups below and in the end
  // the whole header.
  const sessionId = useAppStore((state) => (state.agentViewSessionRole === "child" ? state.agentSessionId : null));
  const phase = useAppStore(({ agentRunStates }) => (sessionId ? agentRunStates[sessionId]?.phase : undefined));
  const entry = useAppStore((state) => (sessionId ? state.bgTasksByChildSession[sessionId] : undefined));
  // The task entry wins. Without one the phase is turned into a task status: running stays, error
  // becomes failed, and other phases give none.
  const status = entry?.status ?? (phase === "running" ? "running" : phase === "error" ? "failed" : undefined);
  // React needs the same hooks on every render, so this one comes before the early return.
  useMinuteHand(status === "running");
  if (!sessionId) return null;

  const presentation = status && bgTaskStatusPresentation(status);
  const back = t("agent.childViewBack");
  return (
    <div className={styles.header}>
      <Icon name="smart_toy" />
      <div className={styles.what}>
        <span className={styles.badge}>{t("agent.childViewReadonlyBadge")}</span>
        <b>{entry ? roleLabel(entry.role, t) : t("agent.subAgent")}</b>
        {presentation && (
          <span className={styles.status} data-tone={presentation.tone}>
            {t(presentation.key)}
          </span>
        )}
        {entry && <span className={styles.badge}>{formatElapsed(elapsedOf(entry, Date.now()), t)}</span>}
      </div>
      <Button small icon="undo" title={back} onClick={() => useAppStore.getState().returnToParentSession()}>
        {back}
      </Button>
    </div>
  );
}
