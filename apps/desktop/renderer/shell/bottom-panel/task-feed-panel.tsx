/*
 * Lists the background tasks of the app store, one row each, and hands clicks back to the store by
 * task id. The status of a task decides its icon, its label and what its single button does. The
 * feed draws whatever the store holds and keeps no state of its own, so a row goes only when the
 * store drops the task.
 */
import { Button } from "../../kit/button";
import { Icon, type IconName } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import type { BackgroundTask } from "../../store/task-records/task-records-slice";
import { useAppStore } from "../../store/use-app-store";
import styles from "./task-feed-panel.module.css";

/** The long operations that pages of this project have started. */
export function TaskFeedPanel() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const tasks = useAppStore((state) => state.bgTasks);
  const { cancelBgTask, dismissBgTask, clearFinishedBgTasks } = useAppStore.getState();
  if (tasks.length === 0) return <p className={styles.empty}>{t("tasks.empty")}</p>;
  return (
    <div className={styles.feed}>
      {tasks.some(({ status }) => status !== "running") && (
        <Button quiet small icon="delete_sweep" onClick={clearFinishedBgTasks}>
          {t("tasks.clearFinished")}
        </Button>
      )}
      <ul>
        {tasks.map((task) => (
          <TaskRow
            key={task.id}
            task={task}
            onCancel={() => cancelBgTask(task.id)}
            onDismiss={() => dismissBgTask(task.id)}
            t={t}
          />
        ))}
      </ul>
    </div>
  );
}

/**
 * Keyed by the status type, so a new status does not compile until it has an entry here. The
 * labels are text keys, which the row translates.
 */
const STATES: Readonly<Record<BackgroundTask["status"], { icon: IconName; label: string }>> = {
  running: { icon: "progress_activity", label: "agent.bgTaskRunning" },
  completed: { icon: "check_circle", label: "agent.bgTaskCompleted" },
  failed: { icon: "error", label: "agent.bgTaskFailed" },
  cancelled: { icon: "cancel", label: "agent.bgTaskCancelled" },
};

/**
 * The callbacks take no id, because the feed has already bound them to the task of the row.
 */
interface TaskRowProps {
  task: BackgroundTask;
  onCancel: () => void;
  onDismiss: () => void;
  t: Lookup;
}

/**
 * One button has two meanings: it cancels a running task and dismisses one that has ended. A
 * "failed" task, for example, gets the "error" icon standing still, its error text if it has one,
 * and a "close" button that calls onDismiss.
 */
export function TaskRow({ task, onCancel, onDismiss, t }: TaskRowProps) {
  const { status, label, error, createdAt } = task;
  const { icon, label: stateLabel } = STATES[status];
  const isRunning = status === "running";
  return (
    <li className={styles.row} data-status={status}>
      <time>{timeOfSystem(createdAt)}</time>
      <Icon name={icon} label={t(stateLabel)} small turning={isRunning} />
      <span className={styles.name}>{label}</span>
      {error && <span className={styles.error}>{errorText(error, t)}</span>}
      <IconButton
        icon={isRunning ? "stop" : "close"}
        label={t(isRunning ? "tasks.cancel" : "tasks.dismiss")}
        placement="left"
        onClick={isRunning ? onCancel : onDismiss}
      />
    </li>
  );
}

/** In the form of the author's system, whatever language the window speaks. */
const timeOfSystem = (value: string): string =>
  new Date(value).toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit", second: "2-digit" });
