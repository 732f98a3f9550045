/*
 * Renders the consecutive messages of one child agent as a foldable group, with its current step
 * while it works. Whether the agent is at work is worked out at render from session memory, the
 * messages and the leader's state, and that answer drives the fold, the icon and the dots. Session
 * memory is read by plain calls that do not cause a render, so useIsAtWork sets a timer to read it
 * again when the grace period runs out.
 */
import { memo, useEffect, useReducer } from "react";
import { Icon } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { childTagPrefix } from "../events/child-tag";
import {
  childGroupGraceRemainingMs,
  getChildSessionIdForTag,
  isChildGroupDispatchActive,
} from "../events/session-memory";
import { roleLabel } from "../labels/role-label";
import { toolLabel } from "../labels/tool-label";
import { AgentMessageItem } from "../message/message-item";
import { useActivityFold } from "./activity-fold";
import styles from "./child-group.module.css";
import { resolvedCallsOf } from "./conversation-facts";
import { type ChildGroup, childGroupAction, hasLivePlaceholder } from "./group-messages";

interface ChildExecutionGroupProps extends Omit<ChildGroup, "type"> {
  /** Its last message is the conversation's. */
  isLatestGroup: boolean;
  resolvedToolCallIds: ReadonlySet<string>;
  /** Of several groups at work only the first one's icon turns. */
  isForemost?: boolean;
}

/** What one child agent said and did in a row. It opens by itself while the agent is at work. */
export const ChildExecutionGroup = memo(function ChildExecutionGroup({
  source,
  role,
  depth,
  messages,
  isLatestGroup,
  resolvedToolCallIds,
  isForemost = true,
}: ChildExecutionGroupProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Session memory is asked by this tag for the agent's activity, its grace period and its
  // session. Groups with the same source, role and depth share it.
  const tag = childTagPrefix({ source, role, depth });
  const isActive = useIsAtWork(tag, messages);
  // A group that is already at work when it mounts opens in its first effect. One that mounts at
  // rest stays folded and shows no mark of having just ended.
  const { isOpen, hasJustEnded, toggle } = useActivityFold(isActive);
  const { step, toolName } = childGroupAction(messages);
  const icon = isActive ? "progress_activity" : source === "skill" ? "extension" : "smart_toy";

  return (
    <section className={styles.group} data-active={isActive || undefined} style={{ marginInlineStart: indent(depth) }}>
      <div className={styles.head}>
        <button type="button" aria-expanded={isOpen} onClick={toggle}>
          <Icon name={icon} small turning={isActive && isForemost} />
          <span className={styles.name}>
            {t(source === "skill" ? "agent.childSkill" : "agent.childSubagent")} · {roleLabel(role, t)}
          </span>
          {isActive && isOpen && (
            <span className={styles.action}>
              {step > 0
                ? [t("agent.childStep", { step }), toolName && toolLabel(toolName, t)].filter(Boolean).join(" · ")
                : t("agent.childStarting")}
            </span>
          )}
          {depth > 1 && <span className={styles.count}>d{depth}</span>}
        </button>
        {getChildSessionIdForTag(tag) && (
          <IconButton icon="open_in_new" label={t("agent.childInspectDisabled")} disabled focusableWhenDisabled />
        )}
        {isActive && !isOpen && <i className={styles.dot} />}
        {hasJustEnded && <i className={styles.dot} data-done />}
        <span className={styles.count}>{messages.length}</span>
        <Icon name={isOpen ? "expand_more" : "chevron_right"} small />
      </div>
      {isOpen && (
        <div className={styles.body}>
          {messages.map((message) => (
            <AgentMessageItem
              key={message.id}
              message={message}
              isLatest={isLatestGroup && message === messages.at(-1)}
              resolvedToolCallIds={resolvedCallsOf(message, resolvedToolCallIds)}
            />
          ))}
        </div>
      )}
    </section>
  );
});

/**
 * The first level is not indented: depth 1 gives 0rem, depth 3 gives 1.5rem.
 */
const indent = (depth: number): string => `${(depth - 1) * 0.75}rem`;

/** A child agent falls silent without an event of its own: then a timer looks again. */
function useIsAtWork(tag: string, messages: ChildGroup["messages"]): boolean {
  const leaderRunning = useAppStore((state) => state.activeSessionRunning);
  // The number has no meaning of its own. Raising it forces a render, in which the activity below
  // is read afresh.
  const [looks, lookAgain] = useReducer((looks: number) => looks + 1, 0);
  const isLive = hasLivePlaceholder(messages);
  // Not memoized, because the answer can change as time passes while the arguments stay the same.
  const isActive = isChildGroupDispatchActive(tag, isLive, leaderRunning);
  // At work without a live placeholder: this can end by time alone, with no message to cause a
  // render.
  const isInGrace = isActive && !isLive;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each message and each look begin the time anew
  useEffect(() => {
    if (!isInGrace) return;
    // One millisecond more than what is left, so that the look falls behind the end of the grace
    // period: with 400 left it comes after 401. If the group is still active then, the raised
    // count of looks runs this effect again and sets the next timer. A new message or an unmount
    // clears the old one first.
    const timer = setTimeout(lookAgain, childGroupGraceRemainingMs(tag) + 1);
    return () => clearTimeout(timer);
  }, [isInGrace, tag, messages.length, looks]);
  return isActive;
}
