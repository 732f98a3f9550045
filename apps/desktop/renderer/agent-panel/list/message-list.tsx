/*
 * Draws the conversation in view and keeps it scrolled to its end. The messages take two ways:
 * without the notes to the model they are grouped for drawing, and in their settled form they
 * yield the facts that entries and run state need. Both meet in the sections, which are memoised,
 * so what is handed to them keeps its identity wherever it can. A wish to cut the conversation off
 * comes back up from an entry, is confirmed in a dialog and then goes to the store.
 */
import { useCallback, useMemo, useRef } from "react";
import { translate } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { requestConfirm } from "../../shell/dialogs/request-confirm";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import type { AgentMessage } from "../records";
import { settledMessages } from "../settled-messages";
import { conversationFacts, isForAuthor, plainTailStart } from "./conversation-facts";
import { EmptyConversation } from "./empty-conversation";
import { useFollowEnd } from "./follow-end";
import { type GroupedMessages, hasLivePlaceholder, type MessageGroup, regroupMessages } from "./group-messages";
import styles from "./message-list.module.css";
import { MessageSections } from "./message-sections";
import { RunState } from "./run-state";

interface AgentMessagesProps {
  messages: readonly AgentMessage[];
  /** A run of the conversation is at work. */
  loading: boolean;
  error: string | null;
}

/** The conversation in view, and below it the state of its run. */
export function AgentMessages({ messages, loading, error }: AgentMessagesProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const sessionId = useAppStore((state) => state.agentSessionId);
  const isReadonly = useAppStore((state) => state.agentViewReadonly);
  const groups = useGroups(messages);
  const settled = settledMessages(messages);
  // The facts go to every section. A new object on each render would draw all of them again, so
  // they are made anew only when the settled array is another one.
  const facts = useMemo(() => conversationFacts(settled), [settled]);
  const summarizedThrough = useSummarizedThrough(settled);
  // What remains in followed are the event handlers, which belong on the same element as the view
  // ref.
  const { view, content, ...followed } = useFollowEnd(sessionId);
  const truncateFrom = useCallback((messageId: string) => void askAndTruncate(messageId), []);

  // The session id as key drops drawn sections and opened folds when another conversation comes
  // into view. A truncatableFrom equal to the number of groups means that no entry offers the cut.
  return (
    <div ref={view} className={styles.view} role="log" aria-label={t("agent.title")} {...followed}>
      <div ref={content} className={styles.messages}>
        {messages.length === 0 && !loading && <EmptyConversation />}
        <MessageSections
          key={sessionId}
          groups={groups}
          facts={facts}
          loading={loading}
          truncatableFrom={loading || isReadonly ? groups.length : plainTailStart(groups)}
          onTruncateFrom={truncateFrom}
          summarizedThrough={summarizedThrough}
        />
        <RunState
          isStreaming={hasLivePlaceholder(messages)}
          loading={loading}
          error={error}
          requestedAt={isReadonly ? undefined : facts.lastRequest?.createdAt}
          isUnanswered={facts.isUnanswered}
        />
      </div>
    </div>
  );
}

/** The last message in the list that the leader knows only from a summary. */
function useSummarizedThrough(messages: readonly AgentMessage[]): string | undefined {
  const through = useAppStore((state) => state.agentSummarizedThrough);
  return useMemo(() => {
    // Without a mark, or with one that is not in the list, end is -1, the slice is empty and no
    // line is drawn. Otherwise the search goes back from the mark to a message that is shown, as
    // the mark itself may be hidden.
    const end = through === undefined ? -1 : messages.findLastIndex(({ id }) => id === through);
    return messages.slice(0, end + 1).findLast(isForAuthor)?.id;
  }, [messages, through]);
}

/** What the system says to the model in between is never shown, and parts no group. */
function useGroups(messages: readonly AgentMessage[]): readonly MessageGroup[] {
  // The previous grouping is kept with the filtered messages it was made from, because
  // regroupMessages compares the two lists place by place.
  const last = useRef<GroupedMessages>({ messages: [], groups: [] });
  return useMemo(() => {
    const visible = messages.filter(isForAuthor);
    last.current = regroupMessages(visible, last.current);
    return last.current.groups;
  }, [messages]);
}

async function askAndTruncate(messageId: string): Promise<void> {
  const { agentMessages, activeSessionRunning, resolvedLocale, truncateAgentMessages } = useAppStore.getState();
  // The state is read at the click, not at the last render. With a run at work, or a message that
  // has gone, nothing happens. The count in the dialog includes the message itself: place 7 of 10
  // gives 3.
  const at = agentMessages.findIndex(({ id }) => id === messageId);
  if (activeSessionRunning || at < 0) return;
  const isConfirmed = await requestConfirm({
    title: translate(resolvedLocale, "agent.truncateConfirmTitle"),
    message: translate(resolvedLocale, "agent.truncateConfirmDesc", { count: agentMessages.length - at }),
    confirmLabel: translate(resolvedLocale, "agent.truncateConfirmLabel"),
    variant: "danger",
  });
  if (!isConfirmed) return;
  const { ok } = await truncateAgentMessages(messageId);
  // Time passes while the dialog is open, so the outcome is looked at as well: a cut that did not
  // succeed is told in a toast.
  if (!ok) useToastStore.getState().showToast(translate(resolvedLocale, "agent.truncateBlocked"), "error");
}
