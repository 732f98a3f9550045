/*
 * Runs one leader turn in a pooled agent process and gathers what came of it. The bridge session
 * is opened first, because its pipe name and token go into the home that the process works with.
 * The pool then hands a session to runCycles, which runs one cycle and, if a required result was
 * not presented, a second one in the same session. Both cycles get the same state and present
 * objects, so the outcome speaks for the turn as a whole.
 */
import type { BridgeTurnReply, BridgeTurnRequest } from "@tessary/desktop-agent";
import { errorMessage, type GenerationUsage, isAbortError } from "@tessary/shared-contracts";
import { hashOf } from "../../../ground/content-hash";
import { TESSARY_BRIDGE_AGENT } from "../agent-files/agent-definitions";
import { defaultAgyPoolDeps } from "../processes/spawn-agent";
import { BRIDGE_PRINT_TIMEOUT, buildCliArgs } from "../turn/arguments";
import { hashSegment, hashSegments } from "../turn/feeding";
import { buildTurnSegments, composeMessageSegment } from "../turn/transcript";
import type { TurnSession } from "../turn/turn-session";
import type { AgyBridgeCore } from "./bridge-core";
import { type BridgeTurnState, type CycleOptions, runBridgeCycle } from "./cycle";
import { BRIDGE_OUTPUT_DIRECTIVE, BRIDGE_SENDBACK_MESSAGE } from "./instructions";
import { isBridgeStep, type PresentRecord, type ToolStepRecord } from "./tool-steps";

export interface BridgeTurnInput extends Omit<BridgeTurnRequest, "onToolCall" | "activeSkill"> {
  cliExecutable: string;
}

export interface BridgeTurnOutcome extends BridgeTurnReply {
  toolSteps: readonly ToolStepRecord[];
  presentResultCalled: boolean;
  presentResultAwaiting?: boolean;
  /** The agent had to be told to present its result. */
  sentBack: boolean;
  /**
   * False also when no reminder was needed. It is true after a second pass that failed, unless the
   * result was presented before the failure.
   */
  secondPassMissedPresentResult: boolean;
  mcpSoftDenied: boolean;
  bridgeToolCalls: number;
}

/** One turn of the leader inside the agent, with the system's tools. */
export async function runAgyBridgeTurn(
  core: AgyBridgeCore,
  input: BridgeTurnInput,
  { warn, info, setTimer } = defaultAgyPoolDeps(),
): Promise<BridgeTurnOutcome> {
  const { cliExecutable, modelRef, thinking, system, messages, sessionId, projectDir, permissionMode, face } = input;
  const { signal, onDelta, onPhase } = input;
  const { pipeName, token } = await core.openBridgeSession({ sessionId, projectDir, permissionMode, face });
  const homeDir = core.homeDirFor(sessionId);
  const segments = buildTurnSegments(system, messages, { outputDirective: BRIDGE_OUTPUT_DIRECTIVE });
  const spec = {
    executable: cliExecutable,
    args: buildCliArgs({
      model: modelRef.modelId,
      thinking,
      printTimeout: BRIDGE_PRINT_TIMEOUT,
      agentName: TESSARY_BRIDGE_AGENT.name,
    }),
    env: { USERPROFILE: homeDir, HOME: homeDir },
    homeDir,
    homeOwner: sessionId,
    homeToken: token,
    // Only a function is handed over here, so nothing is written until it is called. The payload
    // carries the same token as `homeToken` above; the two must stay equal.
    prepareHome: () => core.writeHomePayload({ homeDir, sessionId, pipeName, token, tools: face }),
  };
  // The model's fields and the session key make up the pool key. The face enters it as the first
  // 12 characters of a hash over its JSON, so the same tools in another order also give another
  // key.
  const key = { ...modelRef, sessionKey: bridgePoolSessionKey(input) };
  const options = { onDelta, onPhase, signal, warn, info, setTimer };
  return core.pool.runTurn(key, spec, signal, (session) =>
    runCycles(session, segments, options, input.requirePresentResult),
  );
}

/** Another set of tools is another process. */
export const bridgePoolSessionKey = ({ sessionKey, face }: Pick<BridgeTurnInput, "sessionKey" | "face">): string =>
  `${sessionKey}｜bridge｜face:${hashOf(JSON.stringify(face)).slice(0, 12)}`;

async function runCycles(
  session: TurnSession,
  segments: readonly string[],
  options: CycleOptions,
  requirePresentResult: boolean,
): Promise<BridgeTurnOutcome> {
  const { onPhase, signal, warn } = options;
  const state: BridgeTurnState = {
    toolSteps: [],
    mcpSoftDenied: false,
    softDenyNoticed: false,
    builtinDenyNoticed: false,
    builtinStepSeen: false,
  };
  const present: PresentRecord = { called: false };
  const hashes = hashSegments(segments);

  let { text, usage } = await runBridgeCycle(session, { segments, hashes }, options, state, present);
  // Without the requirement a missing call is fine, and the first pass is final.
  const sentBack = requirePresentResult && !present.called;
  if (sentBack) {
    warn?.("[agy-bridge] present_result not called before stopping — sending back once via same-session stdin line");
    onPhase?.({ kind: "sendback" });
    const reminder = composeMessageSegment({ role: "user", content: BRIDGE_SENDBACK_MESSAGE });
    // Segments and hashes must stay parallel. After a first pass with 3 segments, this holds 4 of
    // each and names the first 3 hashes as seen, which leaves the reminder as the only new one.
    const again = {
      segments: [...segments, reminder],
      hashes: [...hashes, hashSegment(reminder)],
      seenHashes: hashes,
    };
    try {
      // Without `onDelta` the text of this pass is not streamed to the caller; it can only arrive
      // through the outcome. Phases are still reported.
      const second = await runBridgeCycle(session, again, { ...options, onDelta: undefined }, state, present);
      // Often it only declares the end, and the answer has been given already.
      if (second.text) text = second.text;
      // Added even when the second pass brings no text, since the turn has used both passes.
      usage = addUsage(usage, second.usage);
    } catch (error) {
      // An abort has to reach the caller instead of ending as an accepted result. The signal is
      // checked as well, because an abort may surface as some other error. After any other failure
      // the text and usage of the first pass stand.
      if (isAbortError(error) || signal?.aborted) throw error;
      warn?.(`[agy-bridge] sendback retry failed (${errorMessage(error)}) — accepting first-pass result`);
    }
    // Also reached when the second pass failed, so the phase is reported in that case too.
    if (!present.called) {
      warn?.(
        "[agy-bridge] present_result still not called after sendback — accepting result with warning (no infinite resend)",
      );
      onPhase?.({ kind: "sendback-missed" });
    }
  }
  // Bridge calls are counted by their "started" records alone. Two calls that each leave a
  // "started" and a "result" record make four steps but count as 2.
  return {
    text,
    usage,
    toolSteps: state.toolSteps,
    presentResultCalled: present.called,
    presentResultAwaiting: present.awaiting,
    sentBack,
    secondPassMissedPresentResult: sentBack && !present.called,
    mcpSoftDenied: state.mcpSoftDenied,
    bridgeToolCalls: state.toolSteps.filter((step) => step.phase === "started" && isBridgeStep(step)).length,
  };
}

/** An absent counter is unknown, never zero. */
function addUsage(a: GenerationUsage | undefined, b: GenerationUsage | undefined): GenerationUsage | undefined {
  // If only one side is known, it is taken whole; if neither is, the sum stays unknown.
  if (!a || !b) return a ?? b;
  const sum = { ...a };
  // A counter that only one side has is kept: `{ x: 10 }` and `{ x: 5, y: 3 }` give `{ x: 15, y: 3
  // }`. The sum is a copy, so neither input changes.
  for (const [counter, count] of Object.entries(b) as [keyof GenerationUsage, number][]) {
    sum[counter] = (sum[counter] ?? 0) + count;
  }
  return sum;
}
