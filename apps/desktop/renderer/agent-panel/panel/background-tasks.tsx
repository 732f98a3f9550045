import { useMemo } from "react";
import { Icon } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { roleLabel } from "../labels/role-label";
import type { BgTaskEntry } from "../records";
import { bgTaskEntriesForProject, bgTaskStatusPresentation, elapsedOf, formatElapsed } from "./background-task-rows";
import styles from "./background-tasks.module.css";
import { useMinuteHand } from "./use-minute-hand";

const BG_TASK_BAR_RENDER_CAP = 8;

/** The child agents that work beside the conversation. */
export function BgTaskBar() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const tasks = useAppStore((state) => state.bgTasksByChildSession);
  const projectPath = useAppStore((state) => state.currentProject?.path);
  const entries = useMemo(() => bgTaskEntriesForProject(tasks, projectPath), [tasks, projectPath]);
  useMinuteHand(entries[0]?.status === "running");
  if (entries.length === 0) return null;
  const hidden = entries.length - BG_TASK_BAR_RENDER_CAP;
  return (
    <div className={styles.bar} role="status" aria-label={t("agent.bgTaskBarLabel")}>
      {entries.slice(0, BG_TASK_BAR_RENDER_CAP).map((entry) => (
        <TaskRow key={entry.childSessionId} entry={entry} />
      ))}
      {hidden > 0 && <p>{t("agent.bgTaskOverflow", { count: hidden })}</p>}
    </div>
  );
}

function TaskRow({ entry }: { entry: BgTaskEntry }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { childSessionId, role, digest, status } = entry;
  const isInView = useAppStore((state) => state.agentSessionId === childSessionId);
  const { key, icon, tone } = bgTaskStatusPresentation(status);
  const isRunning = status === "running";
  return (
    <div className={styles.task} data-tone={tone} aria-current={isInView || undefined}>
      <Icon name={icon} small turning={isRunning} />
      <Tooltip label={digest} placement="bottom" multiline>
        <span className={styles.role}>{roleLabel(role, t)}</span>
      </Tooltip>
      <span className={styles.status}>{t(key)}</span>
      <span className={styles.time}>{formatElapsed(elapsedOf(entry, Date.now()), t)}</span>
      {isRunning && (
        <IconButton icon="stop" label={t("agent.bgTaskCancel")} onClick={() => cancelTask(childSessionId)} />
      )}
      {!isInView && (
        <IconButton
          icon="open_in_new"
          label={t("agent.childInspect")}
          onClick={() => void useAppStore.getState().switchAgentSession(childSessionId)}
        />
      )}
    </div>
  );
}

/** The row changes when the task's end arrives. */
function cancelTask(childSessionId: string): void {
  useAppStore.desktop.abortAgentRun(childSessionId).catch((error) => console.warn("[background task]", error));
}
