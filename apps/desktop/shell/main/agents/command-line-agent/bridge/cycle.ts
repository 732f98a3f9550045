import type { BridgePhase } from "@tessary/desktop-agent";
import { type DeltaCallback, isContextOverflowError, ProtocolHttpError } from "@tessary/model-protocols";
import { errorMessage, type GenerationUsage } from "@tessary/shared-contracts";
import { BRIDGE_PRINT_TIMEOUT, BRIDGE_PRINT_TIMEOUT_GRACE_MS } from "../turn/arguments";
import { classifyCliError, isMcpPermissionSubject, parsePermissionSoftDenyStderrSubject } from "../turn/failures";
import { prepareStdinLine } from "../turn/feeding";
import { followStream } from "../turn/follow-stream";
import type { ToolStep } from "../turn/read-stream";
import { failureOfOutcome, type RunningTurn, settleTurn } from "../turn/settle-turn";
import { buildStdinLine, composeMessageSegment } from "../turn/transcript";
import type { SetTimer, TurnSession } from "../turn/turn-session";
import { BRIDGE_BUILTIN_TOOL_CORRECTION_MESSAGE } from "./instructions";
import {
  hasBuiltinDeniedAction,
  hasMcpDeniedAction,
  isBridgeStep,
  isBuiltinToolStep,
  notePresentResult,
  type PresentRecord,
  parseSoftDenySubjectFromToolInfo,
  recordOfStep,
  type ToolStepRecord,
} from "./tool-steps";

const LABEL = "[agy-bridge]";
const SUBJECT = "antigravity-cli bridge";
const OUTER_BELT_MS = BRIDGE_PRINT_TIMEOUT.ms + BRIDGE_PRINT_TIMEOUT_GRACE_MS;

export interface CycleOptions {
  onDelta?: DeltaCallback;
  onPhase?: (phase: BridgePhase) => void;
  signal?: AbortSignal;
  warn?: (message: string) => void;
  info?: (message: string) => void;
  setTimer: SetTimer;
}

/** Shared by the cycles of one turn. */
export interface BridgeTurnState {
  toolSteps: ToolStepRecord[];
  mcpSoftDenied: boolean;
  softDenyNoticed: boolean;
  builtinDenyNoticed: boolean;
  builtinStepSeen: boolean;
}

export interface CycleOutcome {
  text: string;
  /** Absent when the agent reported none. */
  usage?: GenerationUsage;
}

export interface CycleInput {
  segments: readonly string[];
  hashes: readonly string[];
  /** What the process is held to know afterwards. Lines that are no part of the conversation stay out of it. */
  seenHashes?: readonly string[];
}

/** One line to the agent, and what it does until its result. */
export async function runBridgeCycle(
  session: TurnSession,
  { segments, hashes, seenHashes = hashes }: CycleInput,
  { onDelta, onPhase, signal, warn, info, setTimer }: CycleOptions,
  state: BridgeTurnState,
  present: PresentRecord,
): Promise<CycleOutcome> {
  const line = await prepareStdinLine(session, segments, hashes);
  const words = {
    subject: SUBJECT,
    timeout: `agy bridge turn exceeded ${OUTER_BELT_MS}ms (bridge print-timeout + grace outer belt)`,
  };
  const limits = { signal, outerBeltMs: OUTER_BELT_MS, setTimer };
  const notices = createDenyNotices(state, onPhase);

  return settleTurn<CycleOutcome>(session, { line, hashes: seenHashes }, limits, words, (turn) => {
    const stream = followStream({ label: LABEL, onDelta, warn, info });
    let correction: "none" | "injected" | "dropped" = "none";

    function injectCorrection(toolName: string | undefined): void {
      if (correction !== "none") return;
      correction = "injected";
      const named = toolName ? ` (${toolName})` : "";
      info?.(`${LABEL} built-in tool step${named} — injecting one corrective line and continuing this turn`);
      const segment = composeMessageSegment({ role: "user", content: BRIDGE_BUILTIN_TOOL_CORRECTION_MESSAGE });
      session.writeLine(buildStdinLine(segment)).catch((error: unknown) => {
        const reason = errorMessage(error);
        if (turn.isSettled) {
          warn?.(
            `${LABEL} corrective stdin write failed after this cycle had already settled (${reason}) — recorded, turn outcome unchanged`,
          );
          return;
        }
        turn.fail(new ProtocolHttpError(`${SUBJECT} corrective stdin write failed: ${reason}`, 502));
        session.invalidate("correction-write-failed");
      });
    }

    function noteStep(phase: ToolStepRecord["phase"], step: ToolStep): void {
      const record = recordOfStep(phase, step);
      state.toolSteps.push(record);
      notePresentResult(record, present);
      const { stepIndex, toolName, toolInfo } = step;
      if (phase === "started" && isBridgeStep(record)) {
        onPhase?.({ kind: "tool-started", toolName: record.mcp?.toolName, stepIndex });
      }
      if (phase === "error") {
        notices.refused(parseSoftDenySubjectFromToolInfo(toolInfo), { ...(toolName && { toolName }), stepIndex });
      }
      if (!isBuiltinToolStep(toolName, toolInfo)) return;
      state.builtinStepSeen = true;
      if (phase === "started" && toolName) onPhase?.({ kind: "builtin-tool-started", toolName, stepIndex });
      if (phase !== "result") injectCorrection(toolName);
    }

    return {
      onLine(line) {
        const { toolStepStarted, toolStepResult, toolStepError } = stream.take(line);
        if (toolStepStarted) noteStep("started", toolStepStarted);
        if (toolStepResult) noteStep("result", toolStepResult);
        if (toolStepError) noteStep("error", toolStepError);
        if (!stream.result()) return;
        if (correction === "injected") {
          // The result of the refused call. That of the correction follows.
          correction = "dropped";
          stream.startAfresh();
          return;
        }
        notices.denied(stream.result()?.deniedActions ?? []);
        finish(session, stream, turn, state);
      },
      onEnd: stream.end,
      onStderr: (chunk) => notices.refused(parsePermissionSoftDenyStderrSubject(chunk)),
    };
  });
}

function finish(
  session: TurnSession,
  stream: ReturnType<typeof followStream>,
  turn: RunningTurn<CycleOutcome>,
  { toolSteps }: BridgeTurnState,
): void {
  const outcome = stream.outcome();
  if (outcome.kind === "no-result") return;
  const usage = stream.usage();
  const excerpt = turn.errorOutput.excerpt();
  if (outcome.kind === "success") {
    turn.succeed({ text: outcome.text, ...(usage && { usage }) });
  } else if (outcome.kind === "error" && hasOnlyWorked(outcome, excerpt, toolSteps)) {
    turn.succeed({ text: "", ...(usage && { usage }) });
  } else {
    turn.fail(failureOfOutcome(session, outcome, excerpt));
  }
}

/** After its work the agent may have nothing more to say. */
function hasOnlyWorked(
  { status, message }: { status: string; message: string },
  excerpt: string,
  toolSteps: readonly ToolStepRecord[],
): boolean {
  if (status !== "EMPTY" || !toolSteps.some((step) => step.phase === "result" && isBridgeStep(step))) return false;
  const error = classifyCliError(message, excerpt);
  return error instanceof ProtocolHttpError && error.status === 502 && !isContextOverflowError(error);
}

/** The author hears of each kind of refusal once a turn. */
function createDenyNotices(state: BridgeTurnState, onPhase: CycleOptions["onPhase"]) {
  function mcp(): void {
    state.mcpSoftDenied = true;
    if (state.softDenyNoticed) return;
    state.softDenyNoticed = true;
    onPhase?.({ kind: "soft-denied" });
  }
  function builtin(step: Pick<BridgePhase, "toolName" | "stepIndex"> = {}): void {
    if (state.builtinDenyNoticed) return;
    state.builtinDenyNoticed = true;
    onPhase?.({ kind: "builtin-tool-denied", ...step });
  }
  return {
    refused(subject: string | undefined, step?: Pick<BridgePhase, "toolName" | "stepIndex">): void {
      if (subject === undefined) return;
      if (isMcpPermissionSubject(subject)) mcp();
      else builtin(step);
    },
    denied(actions: readonly string[]): void {
      if (hasMcpDeniedAction(actions)) mcp();
      if (hasBuiltinDeniedAction(actions) && state.builtinStepSeen) builtin();
    },
  };
}
