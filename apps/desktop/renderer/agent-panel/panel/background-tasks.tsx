/*
 * Shows the background tasks of the open project as rows, the running ones in the open and the
 * ended ones folded together. The entries come from the store and are filtered and sorted before
 * they get here, and the bar relies on that order to split them. A row can stop its task or switch
 * the panel to the task's own conversation. Nothing renders while there are no tasks to list.
 */
import { useMemo } from "react";
import { Icon } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { useMinuteHand } from "../../shell/use-minute-hand";
import { useAppStore } from "../../store/use-app-store";
import { Collapsible } from "../cards/collapsible";
import { roleLabel } from "../labels/role-label";
import type { BgTaskEntry } from "../records";
import { bgTaskEntriesForProject, bgTaskStatusPresentation, elapsedOf, formatElapsed } from "./background-task-rows";
import styles from "./background-tasks.module.css";

const ENDED_TASKS_SHOWN = 8;

/** The child agents that work beside the conversation, and behind one line those that have ended. */
export function BgTaskBar() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const tasks = useAppStore((state) => state.bgTasksByChildSession);
  const projectPath = useAppStore((state) => state.currentProject?.path);
  // The list is a new array on each call, so it is built here from two store values and not inside
  // a store selector, where a fresh result every time would count as a change.
  const entries = useMemo(() => bgTaskEntriesForProject(tasks, projectPath), [tasks, projectPath]);
  // Running tasks are sorted first, so the first entry alone tells whether one is running. That is
  // when the times shown still move; the time of an ended task is fixed.
  useMinuteHand(entries[0]?.status === "running");
  if (entries.length === 0) return null;
  const running = entries.filter(({ status }) => status === "running");
  // Holds because the running entries lead the list: with 2 running out of 12, the slice from 2 on
  // is the 10 ended ones.
  const ended = entries.slice(running.length);
  // Zero or less when the ended tasks all fit; 10 ended tasks leave 2 for the overflow line.
  const hidden = ended.length - ENDED_TASKS_SHOWN;
  return (
    <div className={styles.bar} role="status" aria-label={t("agent.bgTaskBarLabel")}>
      {running.map((entry) => (
        <TaskRow key={entry.childSessionId} entry={entry} />
      ))}
      {ended.length > 0 && (
        <Collapsible header={<span>{t("agent.bgTasksEnded", { count: ended.length })}</span>}>
          {ended.slice(0, ENDED_TASKS_SHOWN).map((entry) => (
            <TaskRow key={entry.childSessionId} entry={entry} />
          ))}
          {hidden > 0 && <p>{t("agent.bgTaskOverflow", { count: hidden })}</p>}
        </Collapsible>
      )}
    </div>
  );
}

function TaskRow({ entry }: { entry: BgTaskEntry }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { childSessionId, role, digest, status } = entry;
  // Selects the comparison and not the id, so a change of conversation reaches a row through this
  // line when its own answer changes.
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
  // The catch keeps a failed request from becoming an unhandled rejection; it is logged and
  // nothing else happens here.
  useAppStore.desktop.abortAgentRun(childSessionId).catch((error) => console.warn("[background task]", error));
}
