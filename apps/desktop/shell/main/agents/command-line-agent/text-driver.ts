/*
 * Answers text requests by running turns on command-line processes that a session pool hands out.
 * A call builds the process arguments, then runs on the pooled session of its conversation, or as
 * a one-shot when the request has no session key. When a text agent is named, the first pass uses
 * it; if that pass began a built-in tool step, the turn runs again without the agent and the new
 * answer replaces the old, unless the rerun fails. Inside a pass, a success without text is
 * retried. The set of degraded conversations is shared by the calls of one driver and decides
 * whether the agent is tried at all.
 */
import {
  type CliAttempt,
  type CliCallContext,
  type CliTextDriver,
  classifyGenerationFailure,
  type DeltaCallback,
  ProtocolHttpError,
  readCliAttemptUsage,
} from "@tessary/model-protocols";
import {
  errorMessage,
  isAbortError,
  type ResolvedModel,
  type TextGenerationRequest,
  type TextGenerationResponse,
  type ToolFunction,
} from "@tessary/shared-contracts";
import type { AgyPoolDeps } from "./processes/agent-process";
import type { SpawnSpec } from "./processes/process-record";
import { type AgyPoolOptions, AgySessionPool, agySessionKeyId } from "./processes/session-pool";
import { buildCliArgs, PRINT_TIMEOUT_GRACE_MS, printTimeoutForLane } from "./turn/arguments";
import { isCliEmptySuccessError } from "./turn/empty-success";
import { hashSegments } from "./turn/feeding";
import { runTurnOnSession, type TextTurn } from "./turn/run-text-turn";
import { buildTurnSegments, splitSystemMessages } from "./turn/transcript";
import type { TurnSession } from "./turn/turn-session";

const MAX_DEGRADED_SESSION_KEYS = 200;

export interface TextDriverOptions extends AgyPoolOptions {
  /** Name of the agent that answers in plain text, while the author has it switched on. */
  resolveTextAgent?: () => string | undefined;
}

/** The command-line agent as a plain model of text: it gets no tools and no pictures. */
export function createAntigravityCliDriver(
  deps: AgyPoolDeps,
  { resolveTextAgent, ...options }: TextDriverOptions = {},
) {
  const pool = new AgySessionPool(deps, options);
  /** Conversations in which the text agent used tools of its own, the oldest first. They go on without it. */
  const degradedKeys = new Set<string>();

  // A Set keeps insertion order, so its first entry is the oldest. Adding a key it already holds
  // does not move that key. With 200 keys stored, a new one makes 201 and the oldest is dropped;
  // that conversation may then try the text agent again on its next call.
  function degrade(poolKey: string): void {
    degradedKeys.add(poolKey);
    const [oldest] = degradedKeys;
    if (degradedKeys.size > MAX_DEGRADED_SESSION_KEYS && oldest !== undefined) degradedKeys.delete(oldest);
  }

  const generateText: CliTextDriver = async (model, request, context, onDelta) => {
    const { keyId, modelId, cliExecutable: executable } = model;
    const { thinking, sessionKey, tools = [] } = request;
    const { signal } = context;
    if (!executable) {
      const message = `CLI-form model '${modelId}' resolved without cliExecutable — fix the provider key`;
      throw new ProtocolHttpError(message, 500);
    }
    const callName = `key=${keyId} model=${modelId}`;
    if (tools.length > 0) deps.warn?.(strippedTools(tools, callName));

    const lane = request.lane ?? context.lane;
    const key = sessionKey ? { sessionKey, keyId, modelId } : undefined;
    const poolKey = key && agySessionKeyId(key);
    // A call without a session key has no pool key, so it cannot be remembered as degraded and
    // asks for the agent afresh. An empty agent name becomes undefined, which leaves out the
    // --agent argument.
    const agentName = poolKey && degradedKeys.has(poolKey) ? undefined : resolveTextAgent?.() || undefined;
    const specFor = (agentName?: string): SpawnSpec => ({
      executable,
      args: buildCliArgs({ model: modelId, lane, thinking, agentName }),
    });
    // Created once for the call and used for both passes, so they share one retry. If the first
    // pass spent it on an empty success, an empty success in the rerun is thrown.
    const runTurn = createRetryingTurn(deps, { model, request, context, onDelta });
    const run = (spec: SpawnSpec) =>
      key ? pool.runTurn(key, spec, signal, runTurn) : pool.runOneshot(spec, signal, runTurn);
    const answerOf = ({ text, usage }: TextTurn): TextGenerationResponse => ({
      model: modelId,
      text,
      finishReason: "stop",
      ...(usage && { usage }),
    });

    const first = await run(specFor(agentName));
    if (!agentName || !first.usedTool) return answerOf(first);

    // Marked before the rerun, so the conversation stays without the agent even when the rerun
    // fails or is aborted.
    if (poolKey) degrade(poolKey);
    // The author is told of this line by how it begins and by "built-in tool step".
    deps.warn?.(
      `[antigravity-cli] text agent '${agentName}' lane produced a built-in tool step (a tool step is not evidence the agent failed to load — the declarative agent narrows, but does not zero, agy's built-in tool face) — retrying this turn without --agent (once); session stays on the no-agent lane ${callName}`,
    );
    const rerunStart = deps.now();
    try {
      const rerun = await run(specFor());
      // The returned answer carries the usage of the rerun alone, so what the first pass cost is
      // reported here as an attempt of its own.
      const { usage, latencyMs } = first;
      reportAttempt(deps, context, { success: true, ...(usage && { usage }), latencyMs });
      return answerOf(rerun);
    } catch (error) {
      // An abort must reach the caller as one. Falling back to the first answer here would turn a
      // canceled call into a finished one.
      if (isAbortError(error) || signal?.aborted) throw error;
      reportAttempt(deps, context, failedAttempt(error, deps.now() - rerunStart));
      deps.warn?.(
        `[antigravity-cli] degradation rerun without --agent failed (${errorMessage(error)}) — keeping the first-pass result ${callName}`,
      );
      // The first pass did produce text, so it is returned with its own usage. The failed rerun
      // has already been reported above and is not counted in it.
      return answerOf(first);
    }
  };

  return { generateText, dispose: () => pool.dispose() };
}

interface Call {
  model: ResolvedModel;
  request: TextGenerationRequest;
  context: CliCallContext;
  onDelta?: DeltaCallback;
}

interface MeasuredTurn extends TextTurn {
  /** The agent began to use a tool of its own. */
  usedTool: boolean;
  latencyMs: number;
}

/** The turn of one call. Should it succeed without a word, it is repeated, but only once a call. */
function createRetryingTurn(deps: AgyPoolDeps, { model, request, context, onDelta }: Call) {
  const { signal } = context;
  const { system, messages } = splitSystemMessages(request.messages);
  const segments = buildTurnSegments(system, messages);
  const hashes = hashSegments(segments);
  // The outer deadline exceeds the agent's own print timeout, which lets the agent end the turn by
  // itself first. For dialogue that is 180,000 + 60,000 = 240,000 ms; without a lane it is 300,000
  // + 60,000 = 360,000 ms.
  const outerBeltMs = printTimeoutForLane(request.lane ?? context.lane).ms + PRINT_TIMEOUT_GRACE_MS;
  let hasRetried = false;

  return async function runTurn(session: TurnSession): Promise<MeasuredTurn> {
    // The clock and the tool flag belong to one attempt. After a retry, the latency and tool use
    // returned are those of the second attempt, and the first is reported separately.
    const start = deps.now();
    let usedTool = false;
    const onToolStep = () => {
      usedTool = true;
    };
    const options = { onDelta, signal, outerBeltMs, warn: deps.warn, info: deps.info, onToolStep };
    try {
      const turn = await runTurnOnSession(session, segments, hashes, options, deps.setTimer);
      return { ...turn, usedTool, latencyMs: deps.now() - start };
    } catch (error) {
      // Other failures, and a second empty success, go straight to the caller. The flag is set
      // before the retry starts, so the recursion goes one level deep at most.
      if (hasRetried || !isCliEmptySuccessError(error)) throw error;
      hasRetried = true;
      reportAttempt(deps, context, failedAttempt(error, deps.now() - start));
      deps.warn?.(
        `[antigravity-cli] turn ended SUCCESS with no text — retrying the whole turn once (fresh attempt) key=${model.keyId} model=${model.modelId}`,
      );
      // The process has been told exactly this transcript, and is therefore replaced.
      return runTurn(session);
    }
  };
}

function failedAttempt(error: unknown, latencyMs: number): CliAttempt {
  // A turn can fail after spending tokens. Its usage then travels on the error object and is left
  // out of the attempt when there is none.
  const usage = readCliAttemptUsage(error);
  return {
    success: false,
    errorKind: isCliEmptySuccessError(error) ? "cli-empty-success" : classifyGenerationFailure(error).kind,
    errorMessage: errorMessage(error),
    ...(usage && { usage }),
    latencyMs,
  };
}

/** Turns that cost something but are not the call's own outcome have rows of their own in the usage ledger. */
function reportAttempt({ warn }: AgyPoolDeps, { onMeteringAttempt }: CliCallContext, attempt: CliAttempt): void {
  // Metering is a side matter: an exception from the collector is logged and swallowed, so it can
  // neither replace a good answer nor hide the error being handled.
  try {
    onMeteringAttempt(attempt);
  } catch (error) {
    warn?.(
      `[antigravity-cli] metering attempt collector threw (ignored; turn result unaffected): ${errorMessage(error)}`,
    );
  }
}

function strippedTools(tools: readonly ToolFunction[], callName: string): string {
  const names = tools.map((tool) => tool.function.name).join(", ");
  return `[antigravity-cli] request for ${callName} carried ${tools.length} tool definition(s) [${names}] — the CLI form cannot bridge Tessary tool calls; tools stripped (research phases degrade, prose unaffected)`;
}
