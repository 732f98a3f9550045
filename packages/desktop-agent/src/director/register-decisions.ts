/*
 * Takes the new decisions out of the director's reply and hands them to the story decisions tool
 * in one call. The result is a patch that waits for the author, a note on why nothing was stored,
 * or an empty object when there is nothing to tell. The checks run from the general to the
 * particular: no decisions, a read-only session, a missing tool, a failed call, and last what the
 * tool answered.
 */
import {
  isFilledText,
  parseDirectorStoryDecisions,
  recordsIn,
  type StoryDecisionAction,
  type StoryDecisionDraft,
} from "@tessary/shared-contracts";
import type { ToolContext } from "../contracts/tool";
import { logger } from "../runs/logger";
import { getSession } from "../sessions/session-store";
import { callTool } from "../tools/call-tool";
import { readFieldPatch } from "../tools/field-patch";
import type { DirectorOutcome } from "./director-outcome";

type Registration = Pick<DirectorOutcome, "storyDecisionPatch" | "decisionNote">;

/** Registers the new decisions of the director's reply as far as the session's permission mode allows. */
export async function registerDecisions(
  reply: string,
  storedDecisions: unknown,
  context: ToolContext,
  autoApply: boolean,
): Promise<Registration> {
  const knownIds = recordsIn(storedDecisions).flatMap(({ id }) => (isFilledText(id) ? [id] : []));
  const decisions = parseDirectorStoryDecisions(reply, new Set(knownIds));
  if (decisions.length === 0) return {};
  const { sessionId, projectPath } = context;
  const count = decisions.length;
  // Stands before the tool call, so a read-only session writes nothing. A session that is not
  // found does not count as read-only.
  if (getSession(sessionId)?.permissionMode === "readonly") {
    logger.info({ projectPath, count }, "director: decisions only told, the session is read-only");
    return { decisionNote: `导演建议登记 ${count} 条创作决策（readonly 档只呈现不落盘）：${listed(decisions)}` };
  }

  const actions = decisions.map((decision): StoryDecisionAction => ({ op: "register", decision }));
  const warning = "director: story_decisions_update failed → decisions not registered";
  const answer = await callTool("story_decisions_update", { actions, autoApply }, { projectPath, context, warning });
  const { metadata, output = "", missing, error } = answer;
  // Comes before the error check, so a missing tool leaves a log entry but no note for the author.
  if (missing) {
    logger.warn({ projectPath, count }, "director: story_decisions_update is not registered → decisions left out");
    return {};
  }
  if (error !== undefined) return { decisionNote: "导演创作决策登记未落盘（handler 调用失败，详见日志）" };
  if (autoApply && metadata?.applied === true) {
    logger.info({ projectPath, count }, "director: decisions registered");
    return {};
  }
  // With autoApply on, an answer that was not applied counts as refused, even if it holds a patch.
  // Without it, only a readable patch counts as success.
  const storyDecisionPatch = autoApply ? undefined : readFieldPatch(metadata);
  if (storyDecisionPatch) return { storyDecisionPatch };
  logger.warn({ projectPath, count, output }, "director: decisions were refused");
  return { decisionNote: `导演创作决策登记未落盘：${output}` };
}

/**
 * Gives one line for the note, such as "d1（open）：summary", with further decisions joined by "；".
 */
function listed(decisions: readonly StoryDecisionDraft[]): string {
  return decisions.map(({ id, status, summary }) => `${id}（${status}）：${summary}`).join("；");
}
