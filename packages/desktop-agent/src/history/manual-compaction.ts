import type { AgentSession, SessionMessage } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import { calibrationRatioOf, createDefaultContextState, recordCompaction } from "../context/context-state";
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
import { overwriteMessagesFile } from "../sessions/session-files";
import { deriveTitle } from "../sessions/session-record";
import { getSession, persistSession } from "../sessions/session-store";

/** A conversation's end, and what stands for the rest. */
interface ShorterHistory {
  summary: string;
  messages: SessionMessage[];
}

export function createManualCompaction(parts: RuntimeParts): Pick<WorkflowRuntime, "manualCompactSession"> {
  return {
    async manualCompactSession(sessionId, options) {
      const session = getSession(sessionId);
      if (!session) {
        logger.info({ sessionId }, "manualCompactSession: session not in memory LRU");
        return false;
      }
      if (session.status === "running") {
        logger.warn({ sessionId }, "manualCompactSession: session running, refusing (idle-only semantics)");
        return false;
      }
      const { messages } = session;
      const messageCount = messages.length;
      if (messageCount === 0) return false;

      const windowTokens = options && resolveContextWindowTokens(options.windowTokens);
      const shorter = await summarizeHistory(parts, session, windowTokens);
      if (!shorter) return false;

      // The model took its time. A turn may have come and gone, and its messages must not go with the old ones.
      const now = getSession(sessionId);
      if (now?.status === "running" || now?.messages !== messages || messages.length !== messageCount) {
        logger.warn(
          { sessionId },
          "manualCompactSession: session started running during compaction, refusing mutation",
        );
        return false;
      }
      const compactedCount = messageCount - shorter.messages.length;
      if (!replaceHistory(session, shorter, compactedCount)) return false;

      const retained = shorter.messages.length;
      logger.info({ sessionId, compactedCount, retained }, "manualCompactSession: compaction complete");
      parts.sendRuntimeEvent(sessionId, { type: "compaction", data: { compactedCount } });
      return true;
    },
  };
}

/** Undefined when there is nothing to summarise or nobody could. */
async function summarizeHistory(
  { generate }: RuntimeParts,
  { id: sessionId, messages, contextState }: AgentSession,
  windowTokens: number | undefined,
): Promise<ShorterHistory | undefined> {
  const model = assignmentCallOptions(resolveTaskModel("dialogue"));
  try {
    const { summary, retainedMessages, compactedCount } = await compactWithSummarization(messages, {
      targetTokens: windowTokens ? Math.floor(windowTokens * COMPACTION_TARGET_RATIO) : COMPACTION_TARGET_TOKENS,
      preserveRecent: COMPACTION_PRESERVE_RECENT,
      existingSummary: contextState?.compactedSummary,
      generate: (request, systemPrompt, abort) =>
        generate({ messages: request, systemPrompt, tools: [], abort, ...model, taskType: "dialogue" }),
      abort: new AbortController().signal,
    });
    if (compactedCount === 0) return undefined;
    const shorter = { summary, messages: retainedMessages };
    const ratio = calibrationRatioOf(contextState ?? createDefaultContextState());
    return windowTokens ? fitIntoWindow(sessionId, shorter, windowTokens, ratio) : shorter;
  } catch (error) {
    logger.error({ sessionId, err: errorMessage(error) }, "manualCompactSession: compaction failed");
    return undefined;
  }
}

function fitIntoWindow(
  sessionId: string,
  shorter: ShorterHistory,
  windowTokens: number,
  ratio: number,
): ShorterHistory {
  const overflows = ({ summary, messages }: ShorterHistory) =>
    isProjectionOverflow(estimateTokens(summary) + estimateMessagesTokens(messages), ratio, windowTokens);
  if (!overflows(shorter)) return shorter;

  const { messages, summary: existingSummary } = shorter;
  const cut = compactConversationHardCut({ messages, existingSummary, contextWindowTokens: windowTokens });
  const entry = { sessionId, windowTokens, retained: cut.messages.length };
  logger.warn(entry, "manualCompactSession: post-compaction still over window, hard-cut applied");
  if (overflows(cut)) {
    logger.warn(
      entry,
      "manualCompactSession: still over window after hard-cut — next request may overflow; consider a larger-context model",
    );
  }
  return cut;
}

/** False, and everything as before, when the disk refuses. */
function replaceHistory(session: AgentSession, { summary, messages }: ShorterHistory, compactedCount: number): boolean {
  const { id, projectPath, messages: formerMessages, contextState, title, updatedAt } = session;
  session.title = deriveTitle(session);
  session.messages = messages;
  session.contextState = recordCompaction(contextState ?? createDefaultContextState(), { summary, compactedCount });
  session.updatedAt = Date.now();
  try {
    // The summary first: whatever fails or dies between the two, no message is gone without it.
    persistSession(session);
    overwriteMessagesFile(projectPath, id, messages);
    return true;
  } catch (error) {
    Object.assign(session, { messages: formerMessages, contextState, title, updatedAt });
    const entry = { sessionId: id, err: errorMessage(error) };
    logger.error(entry, "manualCompactSession: persistence failed, in-memory state rolled back");
    return false;
  }
}
