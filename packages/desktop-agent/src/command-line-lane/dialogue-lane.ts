/*
 * Decides whether a leader turn goes over the bridge, and carries such a turn from the budget
 * check to its stored messages. `runBridgeExecutor` fixes one call identity, passes the budget
 * gate, hands the request and a set of listeners to the injected `runTurn`, then records the usage
 * and returns what the turn produced. The listeners and the closing step share the state inside
 * `createAnswer`: one message id, the text streamed so far and the list of messages. Callbacks to
 * the outside run within `guard`, so that one that throws is logged and the turn goes on.
 */
import { randomUUID } from "node:crypto";
import {
  type CallIdentity,
  enforceBudgetGateOrThrow,
  type GenerationUsageSink,
  truncateForLedger,
  usageToLedgerTokenFields,
} from "@tessary/model-protocols";
import {
  type BridgeNotice,
  errorMessage,
  type ModelRef,
  PERMISSION_MODE_DEFAULT,
  type SessionMessage,
} from "@tessary/shared-contracts";
import type { BridgeTurnOptions, CommandLineLane } from "../contracts/command-line-lane";
import { precedingExchanges } from "../model-calls/request-payload";
import { logger } from "../runs/logger";
import type { BridgeDelta, BridgePhase, BridgeToolCall, BridgeTurnReply, RunBridgeTurn } from "./bridge-turn";
import { AgyBridgeConsentRequiredError } from "./consent-error";
import { buildBridgeFaceEntries } from "./tool-face";
import { classifyBridgeTurnError } from "./turn-failures";
import { sessionMessagesToWire } from "./wire-messages";

const DEFAULT_MODEL: ModelRef = { keyId: "default", modelId: "default" };

/** Whether a model's turns may run on the bridge. */
export type BridgeModeDecision =
  | { mode: "off"; reason: string }
  | { mode: "rejected"; state: "missing-consent" | "conflict"; conflicts: readonly string[] }
  | { mode: "bridge" };

/**
 * Each part may be missing: without `resolveMode` the lane reports itself off, without `runTurn` a
 * run throws, and without `usageSink` a turn simply goes unrecorded.
 */
export interface CommandLineLaneNeeds {
  resolveMode?: (input: { modelRef: ModelRef }) => BridgeModeDecision;
  runTurn?: RunBridgeTurn;
  usageSink?: GenerationUsageSink;
}

/** Leader turns on the command-line agent, which uses the system's tools through the bridge. */
export function createCommandLineLane({ resolveMode, runTurn, usageSink }: CommandLineLaneNeeds): CommandLineLane {
  function meter(record: Parameters<GenerationUsageSink>[0]): void {
    guard("warn", "bridge usage sink threw (best-effort metering; turn unaffected)", {}, () => usageSink?.(record));
  }

  return {
    buildBridgeFaceEntries,

    resolveAgyBridgeDialogueLane({ tools, permissionMode, modelRef = DEFAULT_MODEL }) {
      // Comes before the resolver is asked: with no tool to offer, the mode makes no difference.
      if (buildBridgeFaceEntries(tools, permissionMode).length === 0) return { kind: "off", reason: "empty-face" };
      if (!resolveMode) return { kind: "off", reason: "resolver-not-installed" };
      const decision = resolveMode({ modelRef });
      if (decision.mode === "off") return { kind: "off", reason: decision.reason };
      if (decision.mode === "bridge") return { kind: "bridge" };
      // Only "rejected" is left here, which is what gives access to `state` and `conflicts`. The
      // error is returned as a value, not thrown.
      return { kind: "rejected", error: new AgyBridgeConsentRequiredError(decision.state, decision.conflicts) };
    },

    async runBridgeExecutor(options) {
      if (!runTurn) throw new Error("agy bridge turn fn not initialized — call setBridgeTurnFn first");
      const { modelRef = DEFAULT_MODEL, taskType, sessionKey, sessionId, emitDelta, abort } = options;
      // Made once, before the turn: the gate and the usage record of either outcome see the same
      // `callId`, and latency is counted from this `ts`.
      const call: CallIdentity = {
        ts: Date.now(),
        protocol: "antigravity-cli",
        keyId: modelRef.keyId,
        modelId: modelRef.modelId,
        ...(taskType && { taskType }),
        sessionKey,
        sessionId,
        callId: randomUUID(),
        stream: emitDelta !== undefined,
      };
      // Stands outside the `try`: when the gate throws, no turn starts, no failure is metered and
      // no partial text is stored.
      enforceBudgetGateOrThrow(call);

      const answer = createAnswer(options);
      let reply: BridgeTurnReply;
      try {
        reply = await runTurn({ ...requestOf(options, modelRef), ...answer.listeners });
      } catch (error) {
        // Metering and storing the partial text are both guarded, so a sink or a store that throws
        // cannot replace the error that is rethrown below.
        meter({
          ...call,
          success: false,
          errorKind: classifyBridgeTurnError(error, abort.aborted),
          errorMessage: truncateForLedger(errorMessage(error)),
          latencyMs: Date.now() - call.ts,
        });
        answer.keepPartial();
        throw error;
      }
      const tokens = usageToLedgerTokenFields(reply.usage);
      meter({ ...call, success: true, ...tokens, latencyMs: Date.now() - call.ts });
      return answer.finish(reply.text);
    },
  };
}

/**
 * The permission mode is defaulted once, so that the tools built here and the mode sent along
 * agree. A `face` given by the caller wins over the built one. Earlier exchanges go before the
 * session's own messages.
 */
function requestOf(options: BridgeTurnOptions, modelRef: ModelRef) {
  const { sessionId, sessionKey, projectPath, messages, systemPrompt, tools, thinking, activeSkill, abort } = options;
  const { permissionMode = PERMISSION_MODE_DEFAULT, behaviorMode } = options;
  return {
    modelRef,
    thinking,
    system: systemPrompt,
    messages: [...precedingExchanges(options), ...sessionMessagesToWire(messages)],
    sessionKey,
    sessionId,
    projectDir: projectPath,
    permissionMode,
    face: options.face ?? buildBridgeFaceEntries(tools, permissionMode),
    activeSkill,
    requirePresentResult: behaviorMode === "plan" || behaviorMode === "discuss",
    signal: abort,
  };
}

/** What a turn leaves in the conversation: its tool calls as they finish, then its text. */
function createAnswer({ onMessage, emitDelta, onNotice }: BridgeTurnOptions) {
  // Shared by the deltas and by the text stored at the end, whether partial or final, so that a
  // reader can match what was streamed with what was kept.
  const messageId = randomUUID();
  const produced: SessionMessage[] = [];
  let streamed = "";

  function add(message: Omit<SessionMessage, "createdAt">): void {
    const stored = { ...message, createdAt: Date.now() };
    // Listed before `onMessage` runs: a message whose storing throws is still among those the turn
    // returns.
    produced.push(stored);
    onMessage(stored);
  }

  function forwardDelta({ type, delta, toolName }: BridgeDelta): void {
    // Gathered before the consumer is called, so that a consumer that throws loses no text for
    // `keepPartial`. Tool deltas are not counted as text.
    if (type === "text") streamed += delta;
    guard("warn", "emitDelta consumer threw (ignored)", {}, () =>
      emitDelta?.({ messageId, channel: type, delta, ...(toolName && { toolName }) }),
    );
  }

  function onPhase({ kind, toolName }: BridgePhase): void {
    // The start of a tool travels as an empty delta on the "tool" channel, not as a notice.
    if (kind === "tool-started") {
      forwardDelta({ type: "tool", delta: "", toolName });
      return;
    }
    // Other kinds of notice go out without a tool name, even if the phase carries one.
    const isAboutTool = kind === "builtin-tool-started" || kind === "builtin-tool-denied";
    const notice: BridgeNotice = { notice: kind, ...(isAboutTool && toolName && { toolName }) };
    guard("warn", "onNotice consumer threw (ignored; turn continues)", { notice: kind }, () => onNotice?.(notice));
  }

  function onToolCall(call: BridgeToolCall): void {
    const { toolId } = call;
    // One guard spans both messages: if storing the call throws, no result is added for it, and
    // `sessionMessagesToWire` later leaves out a call without a result.
    guard("error", "persistToolCallPair failed (tool pair not persisted; turn continues)", { toolId }, () => {
      const toolCallId = randomUUID();
      const args = JSON.stringify(call.arguments ?? {});
      // A failed call still gets an answer, as text that starts with "Error: ", and its metadata
      // is dropped.
      const output = call.ok ? (call.output ?? "") : `Error: ${call.error ?? "工具调用失败"}`;
      const metadata = call.ok ? call.metadata : undefined;
      add({
        id: randomUUID(),
        role: "assistant",
        content: "",
        toolCalls: [{ id: toolCallId, name: toolId, arguments: args }],
      });
      add({
        id: randomUUID(),
        role: "tool",
        content: output,
        toolResults: [{ toolCallId, toolName: toolId, output, ...(metadata && { metadata }) }],
      });
    });
  }

  return {
    listeners: { ...(emitDelta && { onDelta: forwardDelta }), onPhase, onToolCall },
    /** The author was reading it. */
    keepPartial(): void {
      if (!streamed) return;
      guard("error", "aborted partial persist failed (original error preserved)", {}, () =>
        add({ id: messageId, role: "assistant", content: streamed, kind: "aborted_partial" }),
      );
    },
    finish(text: string): SessionMessage[] {
      // A turn that ran a tool and gave no text at all ends without an empty assistant message.
      // Without any tool result, even an empty reply is stored.
      const onlyUsedTools = !text && !streamed && produced.some(({ role }) => role === "tool");
      if (!onlyUsedTools) {
        guard("error", "final assistant persist failed (turn result preserved)", {}, () =>
          add({ id: messageId, role: "assistant", content: text }),
        );
      }
      return produced;
    },
  };
}

/** Whoever listens to a turn cannot end it. */
function guard(level: "warn" | "error", failed: string, facts: Record<string, unknown>, work: () => void): void {
  try {
    work();
  } catch (error) {
    logger[level]({ err: errorMessage(error), ...facts }, `bridgeExecutor: ${failed}`);
  }
}
