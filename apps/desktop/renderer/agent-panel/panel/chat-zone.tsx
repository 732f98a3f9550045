/*
 * Stacks the conversation in view from top to bottom: a header for a child agent's session, lines
 * for tasks and progress, the messages, whatever is undecided, and the composer. A drop zone
 * encloses them all, so files can be dropped on any of these parts. The parts defined here read
 * what they need from the store; the picture progress is the exception and comes in from the
 * parent.
 */
import type { ImageRelayProgress } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { PendingPatchCards } from "../cards/pending-patch-cards";
import { AgentInput } from "../input/agent-input";
import { batchProgressFrom, findActiveBatch } from "../list/batch-progress";
import { AgentMessages } from "../list/message-list";
import { PatchReviewPanel } from "../patch-review/patch-review-panel";
import { ReviewPendingNotice } from "../patch-review/review-pending-notice";
import { gearLabelKey } from "../settings/gear-options";
import { settledMessages } from "../settled-messages";
import { BgTaskBar } from "./background-tasks";
import { ChatDropZone } from "./chat-drop-zone";
import styles from "./chat-zone.module.css";
import { ChildInspectHeader } from "./child-inspect-header";
import { pausedChainSessions } from "./other-sessions";

/** The conversation in view, with everything that waits for the author below it. */
export function ChatZone({ imageRelay }: { imageRelay: ImageRelayProgress | undefined }) {
  return (
    <ChatDropZone>
      <ChildInspectHeader />
      <BgTaskBar />
      <BatchBanner />
      {imageRelay && <ImageRelayLine {...imageRelay} />}
      <Messages />
      <Undecided />
      <AgentInput />
    </ChatDropZone>
  );
}

/**
 * Stands apart from the zone, so that a growing conversation renders this part again without going
 * through the whole zone.
 */
function Messages() {
  const messages = useAppStore((state) => state.agentMessages);
  const isRunning = useAppStore((state) => state.activeSessionRunning);
  const error = useAppStore((state) => state.agentError);
  return <AgentMessages messages={messages} loading={isRunning} error={error} />;
}

/** What waits for the author, between the conversation and the composer. */
function Undecided() {
  // Turns a null id into undefined, because isPaused below compares with undefined alone and a
  // null would get through.
  const sessionId = useAppStore((state) => state.agentSessionId) ?? undefined;
  // True when a pending patch of this session touches the chapter_candidate field. That gets a
  // notice of its own, which is why the panel below is given excludeChapterCandidate.
  const hasDraft = useAppStore(({ pendingPatchBySession: pending }) =>
    Boolean(sessionId && pending[sessionId]?.patch.patches.some(({ field }) => field === "chapter_candidate")),
  );
  // A pause stops counting once the session is marked in reviewResumingBySession, so the notice
  // can go before the pause entry itself is removed.
  const isPaused = useAppStore(
    ({ pausedReviewBySession: paused, reviewResumingBySession: isDecided }) =>
      sessionId !== undefined && !!paused[sessionId] && !isDecided[sessionId],
  );
  // The selector builds a new array on each call. The shallow comparison keeps an equal list of
  // ids from counting as a change.
  const pausedElsewhere = useAppStore(useShallow(pausedChainSessions));
  return (
    <div className={styles.undecided}>
      {hasDraft && <ReviewPendingNotice kind="chapter-patch" sessionId={sessionId} />}
      <PatchReviewPanel excludeChapterCandidate />
      <PendingPatchCards />
      {isPaused && <ReviewPendingNotice kind="chapter-review" sessionId={sessionId} />}
      {pausedElsewhere.map((id) => (
        <ReviewPendingNotice key={id} kind="chapter-review" sessionId={id} />
      ))}
    </div>
  );
}

function BatchBanner() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const settled = useAppStore((state) => settledMessages(state.agentMessages));
  // The search runs again when the settled list is a different array, not with each render.
  const batch = useMemo(() => findActiveBatch(settled), [settled]);
  if (!batch) return null;
  const { done, total, gear } = batchProgressFrom(batch);
  return (
    <div className={styles.line}>
      <Icon name="stacks" small />
      <span>
        {t("agent.batchBannerActive")} · {t("agent.batchProgressScenes", { done, total })} · {t(gearLabelKey(gear))}
      </span>
    </div>
  );
}

function ImageRelayLine({ current, total }: ImageRelayProgress) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <div className={styles.line} role="status">
      <Icon name="progress_activity" small turning />
      <span>{t("agent.imageRelayProgress", { current, total })}</span>
    </div>
  );
}
