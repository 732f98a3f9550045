/*
 * Shows a small badge for each child role at work in the conversation in view. The activity is not
 * stored but derived from the messages and the running flag, and nothing renders when that yields
 * nothing. A badge says whether the child is a skill or a subagent and names its role, with the
 * raw source and role in a tooltip. The step follows once it is above zero.
 */
import { useMemo } from "react";
import { Badge } from "../../kit/badge";
import { Icon } from "../../kit/icon";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { roleLabel } from "../labels/role-label";
import { deriveChildActivity } from "../list/group-messages";
import styles from "./child-activity-mark.module.css";

/** The child agents at work in the conversation in view. */
export function ChildActivityMark() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const messages = useAppStore((state) => state.agentMessages);
  const isRunning = useAppStore((state) => state.activeSessionRunning);
  // Derived again when the messages or the running flag change; a new locale alone reuses the
  // activity at hand.
  const activity = useMemo(() => deriveChildActivity(messages, isRunning), [messages, isRunning]);
  if (!activity) return null;
  return (
    <Tooltip label={t("agent.badgeRunning")} placement="bottom">
      <span className={styles.activity} role="status">
        <Icon name="progress_activity" small turning />
        {activity.roles.map(({ source, role }) => (
          <Tooltip key={`${source}:${role}`} label={`${source}:${role}`} placement="bottom">
            <span className={styles.role}>
              <Badge tone="work">
                <span>
                  {t(source === "skill" ? "agent.childSkill" : "agent.childSubagent")} · {roleLabel(role, t)}
                </span>
              </Badge>
            </span>
          </Tooltip>
        ))}
        {activity.step > 0 && <span className={styles.step}>{t("agent.childStep", { step: activity.step })}</span>}
      </span>
    </Tooltip>
  );
}
