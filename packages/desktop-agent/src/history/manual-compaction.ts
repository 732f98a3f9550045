/*
 * Shortens what a model is told of a conversation without deleting messages: the result is a new
 * context state on the session. A model first summarises the older messages, a hard cut follows if
 * the result would not fit a given window, and then the state is saved and an event sent. The
 * session is not locked while the model works, so its status and messages are compared again
 * afterwards. A failed summary or save comes back as a refusal with its reason.
 */
import {
  type AgentSession,
  type CompactionAnswer,
  type ContextState,
  errorMessage,
  type SessionMessage,
} from "@tessary/shared-contracts";
import {
  calibrationRatioOf,
  createDefaultContextState,
  messagesBehindSummary,
  recordCompaction,
} from "../context/context-state";
import { compactConversationHardCut } from "../context/hard-cut";
import { COMPACTION_PRESERVE_RECENT, compactWithSummarization } from "../context/summary-compaction";
import {
  COMPACTION_TARGET_RATIO,
  COMPACTION_TARGET_TOKENS,
  estimateMessagesTokens,
  estimateTokens,
  isProjectionOverflow,
  resolveContextWindowTokens,
} from "../context/token-budget";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import { assignmentCallOptions, resolveTaskModel } from "../model-calls/task-slots";
import { logger } from "../runs/logger";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { getSession, persistSession } from "../sessions/session-store";

/** A conversation's end, and what tells a model of the rest. */
interface ShorterHistory {
  summary: string;
  messages: SessionMessage[];
}

const refused = (error: string): CompactionAnswer => ({ ok: false, error });

export function createManualCompaction(parts: RuntimeParts): Pick<WorkflowRuntime, "manualCompactSession"> {
  return {
    async manualCompactSession(sessionId, options) {
      const session = getSession(sessionId);
      // An unknown session is answered with a refusal, not an exception.
      if (!session) return refused("agent.compactNothing");
      if (session.status === "running") return refused("agent.compactBusy");
      const { contextState = createDefaultContextState(), messages: said } = session;
      // An earlier summary already covers the messages before these; its text goes along as
      // existingSummary, so it is not lost.
      const messages = messagesBehindSummary(said, session.contextState);
      // Kept as a number because a message can be appended to the very same array, which a
      // comparison of arrays would miss.
      const messageCount = said.length;

      // Without options no window is known: the fixed target applies and nothing is checked for
      // fit.
      const windowTokens = options && resolveContextWindowTokens(options.windowTokens);
      let shorter: ShorterHistory | undefined;
      try {
        shorter = await summarizeHistory(parts, sessionId, messages, contextState, windowTokens);
      } catch (error) {
        const reason = errorMessage(error);
        logger.error({ sessionId, err: reason }, "manualCompactSession: no summary, the conversation stays as it is");
        return refused(`agent.compactFailed: ${reason}`);
      }
      if (!shorter) return refused("agent.compactNothing");

      // The model took its time. A turn may have come and gone, or may have begun.
      const now = getSession(sessionId);
      // A vanished session is refused here too, since undefined is not the array seen before.
      if (now?.status === "running" || now?.messages !== said || said.length !== messageCount) {
        logger.warn({ sessionId }, "manualCompactSession: the conversation went on meanwhile, refusing mutation");
        return refused("agent.compactBusy");
      }
      // No await lies between the check above and this change, so no turn can slip in.
      const error = noteSummary(session, recordCompaction(contextState, messages, shorter));
      if (error) return refused(`agent.compactFailed: ${error}`);

      const retained = shorter.messages.length;
      // Counts from the former summary on: seven messages with six retained give one.
      const compactedCount = messages.length - retained;
      logger.info({ sessionId, compactedCount, retained }, "manualCompactSession: compaction complete");
      parts.sendRuntimeEvent(sessionId, { type: "compaction", data: { compactedCount } });
      return { ok: true };
    },
  };
}

/** Undefined when there is nothing to summarise. Fails when no model does it. */
async function summarizeHistory(
  { generate }: RuntimeParts,
  sessionId: string,
  messages: readonly SessionMessage[],
  contextState: ContextState,
  windowTokens: number | undefined,
): Promise<ShorterHistory | undefined> {
  const model = assignmentCallOptions(resolveTaskModel("dialogue"));
  const { summary, retainedMessages, compactedCount } = await compactWithSummarization(messages, {
    targetTokens: windowTokens ? Math.floor(windowTokens * COMPACTION_TARGET_RATIO) : COMPACTION_TARGET_TOKENS,
    preserveRecent: COMPACTION_PRESERVE_RECENT,
    existingSummary: contextState.compactedSummary,
    generate: (request, systemPrompt, abort) =>
      generate({ messages: request, systemPrompt, tools: [], abort, ...model, taskType: "dialogue" }),
    abort: new AbortController().signal,
    needsModel: true,
  });
  // An unchanged conversation must not be recorded as compacted; the caller refuses it as
  // compactNothing.
  if (compactedCount === 0) return undefined;
  const shorter = { summary, messages: retainedMessages };
  return windowTokens ? fitIntoWindow(sessionId, shorter, windowTokens, calibrationRatioOf(contextState)) : shorter;
}

function fitIntoWindow(
  sessionId: string,
  shorter: ShorterHistory,
  windowTokens: number,
  ratio: number,
): ShorterHistory {
  // Summary and messages are weighed together, because the model gets both.
  const overflows = ({ summary, messages }: ShorterHistory) =>
    isProjectionOverflow(estimateTokens(summary) + estimateMessagesTokens(messages), ratio, windowTokens);
  if (!overflows(shorter)) return shorter;

  const { messages, summary: existingSummary } = shorter;
  // The model's summary goes in as the existing one, so the cut adds to it instead of replacing
  // it.
  const cut = compactConversationHardCut({ messages, existingSummary, contextWindowTokens: windowTokens });
  const entry = { sessionId, windowTokens, retained: cut.messages.length };
  logger.warn(entry, "manualCompactSession: post-compaction still over window, hard-cut applied");
  // Even a cut that is still too long is returned; this is logged but does not fail the
  // compaction.
  if (overflows(cut)) {
    logger.warn(
      entry,
      "manualCompactSession: still over window after hard-cut — next request may overflow; consider a larger-context model",
    );
  }
  return cut;
}

/** Why the disk refused it; then everything is as before. */
function noteSummary(session: AgentSession, contextState: ContextState): string | undefined {
  const { id, contextState: former, updatedAt } = session;
  // Set before saving, because persistSession is handed the session itself.
  Object.assign(session, { contextState, updatedAt: Date.now() });
  try {
    persistSession(session);
    return undefined;
  } catch (error) {
    // Puts back both fields, so that memory does not claim a summary that was not saved. A former
    // state of undefined is restored as well.
    Object.assign(session, { contextState: former, updatedAt });
    const reason = errorMessage(error);
    logger.error({ sessionId: id, err: reason }, "manualCompactSession: persistence failed, state rolled back");
    return reason;
  }
}
