/*
 * Hands a passage that the author selected, with their instruction, to an optimizer role in an
 * existing session and parses the reply into a structured intent. Invalid input, a refused path, a
 * failed dispatch and a reply that does not parse each give a null intent with a message for the
 * author. The model supplies the substance of the intent, but its scope is replaced by an anchor
 * computed here from the draft and the selection. Where the change applies therefore does not
 * depend on the reply.
 */
import type { WorkflowRuntime } from "@tessary/desktop-agent";
import {
  buildSelectionAnchor,
  type CompileRevisionIntentInput,
  compileRevisionIntentInputSchema,
  cutText,
  errorMessage,
  findShownPassage,
  parseRevisionIntent,
  type RevisionIntent,
  type RevisionIntentAnswer,
  type SelectionAnchor,
  validationIssues,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { AgentHost } from "../agent/agent-host";
import { pathRejection } from "./chapter-run";

export interface RevisionIntentNeeds {
  agentHost: Pick<AgentHost, "getAgentRuntime">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  log: Logger;
}

/** In characters. */
const OPTIMIZER_RAW_LOG_CAP = 2000;
/**
 * Limits only the reason quoted inside the message, not the whole message.
 */
const SHOWN_REASON_LENGTH = 300;

/** Turns what the author wants of a selected passage into a directive that a redo can follow. */
export function createCompileRevisionIntent({ agentHost, allowedPaths, log }: RevisionIntentNeeds) {
  return async (input: unknown): Promise<RevisionIntentAnswer> => {
    const request = compileRevisionIntentInputSchema.safeParse(input);
    if (!request.success) return { intent: null, error: validationIssues(request.error).join("; ") };
    const rejection = pathRejection(allowedPaths, request.data.projectPath);
    if (rejection) return { intent: null, error: rejection };

    const outcome = await dispatchRevisionOptimizerForIpc(agentHost.getAgentRuntime(), log, request.data);
    if (outcome.status === "ok") return { intent: outcome.intent };
    const error =
      outcome.status === "dispatch-failed"
        ? `意图编译失败：优化器派发失败（${cutText(outcome.message, SHOWN_REASON_LENGTH)}），请重试或手改`
        : `意图编译失败：优化器输出不符合 RevisionIntent 结构（原文 ${outcome.contentLength} 字已截断记入主进程日志，可查日志归因），请重述或手改`;
    return { intent: null, error };
  };
}

/**
 * A reply that does not parse is passed on as a length alone; its text goes to the log. The caller
 * builds a different message for each of the two failures.
 */
type OptimizerOutcome =
  | { status: "ok"; intent: RevisionIntent }
  | { status: "parse-failed"; contentLength: number }
  | { status: "dispatch-failed"; message: string };

async function dispatchRevisionOptimizerForIpc(
  runtime: Pick<WorkflowRuntime, "getSession" | "runAgentWithExplicitSystem">,
  log: Logger,
  request: CompileRevisionIntentInput,
): Promise<OptimizerOutcome> {
  const { projectPath, sessionId, selectedPassage, userInstruction, chapterContext = "", auditFindings = "" } = request;
  let content: string;
  // The missing session is thrown inside the block on purpose of control flow: it ends as
  // `dispatch-failed`, just like an error from the call itself. Parsing comes after the block,
  // since it has an outcome of its own.
  try {
    // A conversation that was left alone for a while has to be read from its files again.
    if (!runtime.getSession(sessionId, projectPath)) throw new Error(`session "${sessionId}" not found`);
    const variables = { selectedPassage, userInstruction, chapterContext, auditFindings };
    const options = { allowedTools: ["query_story"] } as const;
    const role = "revision-optimizer-agent";
    ({ content } = await runtime.runAgentWithExplicitSystem(sessionId, role, variables, options));
  } catch (error) {
    const message = errorMessage(error);
    log.warn({ sessionId, err: message }, "revision intent: optimizer dispatch failed");
    return { status: "dispatch-failed", message };
  }
  const intent = parseRevisionIntent(content);
  if (!intent) {
    // Measured on the whole reply, before the cut. A reply of 5000 characters is reported as 5000,
    // although the log holds a shortened copy.
    const { length: contentLength } = content;
    const reply = cutText(content, OPTIMIZER_RAW_LOG_CAP);
    log.warn({ sessionId, contentLength, reply }, "revision intent: optimizer reply is no intent");
    return { status: "parse-failed", contentLength };
  }
  // `scope` comes after the spread, so it replaces any scope that the reply contained.
  return { status: "ok", intent: { ...intent, scope: { anchor: anchorOf(request) } } };
}

/** The passage in the words of the draft, where the author has selected it as an editor shows it. */
function anchorOf(request: CompileRevisionIntentInput): SelectionAnchor {
  const { draftText, selectedPassage, selectionFrom, selectionTo, anchorContextChars } = request;
  // A passage that stands word for word in the draft keeps the author's offsets. Otherwise its
  // counterpart is looked up: if 他笑了 was selected and the draft reads 他**笑**了, a match from 0 to 7
  // makes the quote the seven characters with their marks. Without a match, the selected words and
  // offsets are used as they came.
  const shown = draftText.includes(selectedPassage)
    ? undefined
    : findShownPassage(draftText, selectedPassage, selectionFrom);
  const { from, to } = shown ?? { from: selectionFrom, to: selectionTo };
  const quote = shown ? draftText.slice(from, to) : selectedPassage;
  return buildSelectionAnchor(draftText, quote, from, to, anchorContextChars);
}
