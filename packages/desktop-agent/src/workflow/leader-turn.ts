/*
 * Carries one message of the author from the opening of a run to its end, for callers that listen
 * to events and for those that only want the messages. `takeTurn` owns the run and its status;
 * inside it, `answer` stores the message, prepares the session and hands over either to the model
 * loop or to the command-line agent. Both lanes pass their messages through `record`, which stores
 * before it sends. Whether `send` exists decides what is reported and whether the command-line
 * lane is considered at all.
 */
import { classifyGenerationFailure, FallbackChainExhaustedError } from "@tessary/model-protocols";
import {
  type AgentSession,
  errorMessage,
  fallbackKindLabelKey,
  isAbortError,
  type SessionMessage,
} from "@tessary/shared-contracts";
import { stampBatchOnMessage } from "../batch-records/message-stamp";
import { messagesBehindSummary } from "../context/context-state";
import { renderPinnedContext } from "../context/pinned-context";
import type { BridgeTurnOptions, CommandLineLane } from "../contracts/command-line-lane";
import type { LoopOptions } from "../contracts/run-loop";
import type { LeaderTurnInput, StreamedTurnInput, WorkflowRuntime } from "../contracts/workflow-runtime";
import { appendSessionStateNote } from "../leader-context/session-state-note";
import { syncDialogueSettingPrefix } from "../leader-context/setting-prefix";
import { readLatestActiveSkillMetadata, resolveLatestActiveSkillMetadata } from "../loop/active-skill";
import { runLoop } from "../loop/run-loop";
import { throwIfAborted } from "../runs/abort";
import { logger } from "../runs/logger";
import { buildMainRunConfig, type RunConfiguration } from "../runtime/run-configuration";
import type { EventTurns, RuntimeParts } from "../runtime/runtime-parts";
import { requireCachedSession } from "../sessions/cached-session";
import { recordStatus } from "../sessions/record-status";
import { addMessage, persistSession, updateStatus } from "../sessions/session-store";
import { withoutLargePatches } from "../sessions/stored-patches";
import { messageEvent } from "../sessions/stream-events";
import { createUserMessage } from "../sessions/user-message";
import { captureDialogueModel, createDialogueGenerate, type DialogueModel, dialogueSessionKey } from "./dialogue-model";
import { createSkillPreloadMessages, parseSkillInvocation } from "./skill-invocation";

/**
 * Limits the loop only; the command-line agent is not given it.
 */
const MAX_STEPS = 50;

export interface LeaderTurnParts
  extends Pick<RuntimeParts, "runtime" | "generate" | "runState" | "externalSkillRoots">,
    Pick<EventTurns, "scheduleBgWakeFlush"> {
  /**
   * Without it every turn is answered in the loop.
   */
  commandLineLane?: CommandLineLane;
}

type SendEvent = StreamedTurnInput["sendEvent"];
/**
 * The event sender becomes optional, so that both kinds of turn can take the same path.
 */
type TurnInput = LeaderTurnInput & Partial<StreamedTurnInput>;

interface Turn {
  session: AgentSession;
  /**
   * The signal that the run state returned, not the caller's own. It also fires when the session
   * is deleted during the turn.
   */
  abort: AbortSignal;
  /** Absent when nobody listens. */
  send?: SendEvent;
}

/** What a lane needs beside the turn. */
interface Preparation extends RunConfiguration {
  model: DialogueModel;
}

/** The author says something, and the leader answers: with words, with tools, or with the work of other agents. */
export function createLeaderTurns(parts: LeaderTurnParts): Pick<WorkflowRuntime, "sendMessage" | "streamMessage"> {
  const { runState, commandLineLane } = parts;

  /** Once the run has begun, every failure has to end it: a run left open refuses all later messages. */
  async function takeTurn(input: TurnInput): Promise<SessionMessage[]> {
    const session = requireCachedSession(input.sessionId);
    const { id } = session;
    // Stays outside the `try`: a second message is refused here, and handling that refusal below
    // would end the run of the first message, which is still at work.
    const abort = runState.beginRun(id, input.abortSignal);
    const send = input.sendEvent && lossySender(id, input.sendEvent);
    try {
      const messages = await answer({ session, abort, send }, input);
      // A lane may return normally although a stop came in the meantime. Without this check such a
      // turn would be stored as completed.
      throwIfAborted(abort);
      // The status is stored while the run is still open, so a failure to write it lands in the
      // `catch` and ends the run as failed. The window hears "done" only after both have
      // succeeded.
      updateStatus(id, "completed");
      runState.completeRun(id);
      send?.({ type: "done", data: { status: "completed" } });
      return messages;
    } catch (error) {
      endFailedRun(id, error, send);
      // The events tell the window; the caller still has to learn of the failure through the
      // rejected promise.
      throw error;
    } finally {
      // Runs after the run was closed on either path, because what waited in the background is
      // told only to an idle leader.
      parts.scheduleBgWakeFlush(id);
    }
  }

  function endFailedRun(sessionId: string, error: unknown, send?: SendEvent): void {
    const message = errorMessage(error);
    if (isAbortError(error)) {
      // The run is closed before the record is written, here and for errors below, so that it ends
      // whatever becomes of the file.
      runState.markAborted(sessionId);
      recordStatus(sessionId, "aborted");
      send?.({ type: "done", data: { status: "aborted" } });
      return;
    }
    logger.error({ sessionId, err: message }, send ? "stream run failed" : "session run failed");
    runState.failRun(sessionId, message);
    recordStatus(sessionId, "error", message);
    // Only the window gets the message with the label key in front; the run and the stored session
    // keep the plain text.
    send?.({ type: "error", data: { message: failureForPage(error) } });
  }

  async function answer(turn: Turn, { content, attachments, messageKind }: TurnInput): Promise<SessionMessage[]> {
    const { session, send } = turn;
    // Stored before anything that can fail, so the author's words stay in the history even if the
    // skill does not exist.
    addMessage(session.id, createUserMessage(content, attachments, messageKind, session.projectPath));
    updateStatus(session.id, "running");
    // Taken before the first wait, so a model assigned while the turn is being prepared counts
    // only from the next turn.
    const model = captureDialogueModel();

    // The skill's messages have to be in the session before the configuration is built from it,
    // since an active skill narrows the tools. For the same reason of order, the state note stands
    // behind them in the history.
    await loadInvokedSkill(turn, content);
    await syncDialogueSettingPrefix(session);
    await appendSessionStateNote(session);
    const configuration = await buildMainRunConfig(session, parts.externalSkillRoots);
    const prepared = { ...configuration, model };

    // The command-line lane needs a sender for its deltas and notices, so a quiet turn goes
    // straight to the loop.
    if (send && commandLineLane) {
      const { permissionMode } = session;
      const { tools } = configuration;
      const { modelRef } = model.callOptions;
      const decision = commandLineLane.resolveAgyBridgeDialogueLane({ tools, permissionMode, modelRef });
      // A rejection ends the turn with the lane's own error and does not fall back to the loop.
      // Any decision other than "rejected" and "bridge" goes on to the loop.
      if (decision.kind === "rejected") throw decision.error;
      if (decision.kind === "bridge") {
        // The history tells which skill was active last; the runtime then resolves that record
        // again before the agent is given it.
        const recorded = readLatestActiveSkillMetadata(session.messages);
        const skills = { sessionId: session.id, skillExecutor: parts.runtime() };
        const activeSkill = await resolveLatestActiveSkillMetadata(skills, recorded);
        return answerOnCommandLine(commandLineLane, turn, send, { ...prepared, activeSkill });
      }
    }
    return answerInLoop(turn, prepared);
  }

  async function loadInvokedSkill(turn: Turn, content: string): Promise<void> {
    const invocation = parseSkillInvocation(content);
    if (!invocation) return;
    const skill = await parts.runtime().loadSkill(turn.session.id, invocation.name);
    // Thrown inside the run, so the window gets an error event and the session is marked as
    // failed.
    if (!skill) throw new Error(`skill "${invocation.name}" not found`);
    // Recorded like messages of the model, so the window shows the skill being loaded and the next
    // turns find it in the history.
    for (const message of createSkillPreloadMessages(skill, invocation.input)) record(turn, message);
  }

  function answerInLoop(turn: Turn, { systemPrompt, tools, model }: Preparation): Promise<SessionMessage[]> {
    const { session, abort, send } = turn;
    const { id, projectPath, messages, permissionMode, contextState, pinnedContext } = session;
    // What remains beside the call options is the window size, the kind of thinking and the
    // redline. It is spread into the loop's options below, so a field added to the captured model
    // arrives there too.
    const { callOptions, ...limits } = model;
    // The session's record is written at most once a step, with the answer that the step ends in.
    let isStateUnsaved = false;
    return runLoop({
      sessionId: id,
      projectPath,
      messages,
      systemPrompt,
      tools,
      maxSteps: MAX_STEPS,
      generate: createDialogueGenerate({
        generate: parts.generate,
        callOptions,
        sessionId: id,
        onFallback: send && ((data) => send({ type: "model-fallback", data })),
      }),
      abort,
      skillExecutor: parts.runtime(),
      spawnDepth: 0,
      permissionMode,
      contextState,
      pinnedContext,
      ...limits,
      // Only notes the change. A summary made before an answer is written to disk together with
      // that answer.
      onContextStateUpdate: (state) => {
        session.contextState = state;
        isStateUnsaved = true;
      },
      onMessage: (message) => {
        record(turn, message);
        // The message goes first. If storing it throws, the flag stays set and the state still
        // counts as unsaved.
        if (isStateUnsaved) persistSession(session);
        isStateUnsaved = false;
      },
      // Takes effect only when nobody listens: `loopEvents` is spread in after it and brings its
      // own `onCompaction`, which replaces this one.
      onCompaction: (compactedCount) =>
        logger.info({ sessionId: id, compactedCount }, "context compaction completed in sendMessage"),
      ...(send && { behaviorMode: session.behaviorMode, ...loopEvents(send) }),
    });
  }

  return {
    sendMessage: async (input) => ({ messages: await takeTurn(input) }),
    async streamMessage(input) {
      await takeTurn(input);
    },
  };
}

/** Ahead of a model's failure stands the key of the text that says in the author's language what kind it is. */
function failureForPage(error: unknown): string {
  const message = errorMessage(error);
  const key = fallbackKindLabelKey(failureReasonOf(error));
  // A 503 with the text "[k1/m1] busy" becomes "agent.fallbackKindServer: [k1/m1] busy". A failure
  // without a known kind keeps its bare message.
  return key ? `${key}: ${message}` : message;
}

function failureReasonOf(error: unknown): string {
  // The last attempt is the one that ended the chain, so its reason names the failure: "quota:
  // HTTP 429: slow down" leads to the label for quota. A chain without attempts has no reason and
  // gets no label of its own.
  if (error instanceof FallbackChainExhaustedError) return error.attempts.at(-1)?.reason ?? "";
  const { kind } = classifyGenerationFailure(error);
  // An interrupted call is shown to the author under the label for network failures.
  return kind === "interrupted" ? "network" : kind;
}

/** The command-line agent uses the tools on its own, through the bridge. */
function answerOnCommandLine(
  lane: CommandLineLane,
  { session, abort }: Turn,
  send: SendEvent,
  { systemPrompt, tools, model, activeSkill }: Preparation & Pick<BridgeTurnOptions, "activeSkill">,
): Promise<SessionMessage[]> {
  const { id, projectPath, messages, permissionMode, behaviorMode, pinnedContext = [], contextState } = session;
  // Of the call options only the model and its thinking go along; the fallbacks are used by the
  // loop alone.
  const { modelRef, thinking } = model.callOptions;
  // Only the messages that the summary does not cover are handed over, as a new list, and the
  // summary travels beside them. Sending the whole history would tell the agent the older part
  // twice.
  return lane.runBridgeExecutor({
    sessionId: id,
    projectPath,
    messages: [...messagesBehindSummary(messages, contextState)],
    systemPrompt,
    pinnedContent: renderPinnedContext(pinnedContext) || undefined,
    compactedSummary: contextState?.compactedSummary,
    activeSkill,
    tools,
    face: lane.buildBridgeFaceEntries(tools, permissionMode),
    taskType: "bridge-dialogue",
    modelRef,
    thinking,
    sessionKey: dialogueSessionKey(id),
    permissionMode,
    behaviorMode,
    abort,
    // The same path as in the loop, so answers of the agent are stamped, stored and then shown.
    onMessage: (message) => record({ session, send }, message),
    emitDelta: (data) => send({ type: "delta", data }),
    onNotice: (data) => send({ type: "bridge-notice", data }),
  });
}

/** Stored first: what the window shows is never lost. */
function record({ session, send }: Pick<Turn, "session" | "send">, message: SessionMessage): void {
  // Stamped before it is stored, so that the file and the event carry the same stamp.
  stampBatchOnMessage(session.projectPath, session.id, message);
  // Large patches are left out of the stored copy only. The event below is made from the full
  // message.
  addMessage(session.id, withoutLargePatches(message));
  const event = messageEvent(message);
  // A message without an event, such as one that the window need not see, is stored and nothing
  // more.
  if (event) send?.(event);
}

/**
 * Wraps the loop's callbacks into events of the window. Chain events already have that form and
 * pass through as they are.
 */
function loopEvents(send: SendEvent) {
  return {
    emitChildEvent: (data) => send({ type: "child", data }),
    emitChainEvent: send,
    emitConfirmation: (data) => send({ type: "confirm_required", data }),
    emitDelta: (data) => send({ type: "delta", data }),
    onCompaction: (compactedCount) => send({ type: "compaction", data: { compactedCount } }),
    onContextUsage: (data) => send({ type: "context-usage", data }),
  } satisfies Partial<LoopOptions>;
}

/** A window that cannot be reached does not end the turn. */
function lossySender(sessionId: string, sendEvent: SendEvent): SendEvent {
  return (event) => {
    try {
      // Every event is tried afresh, so one that fails does not silence those after it.
      sendEvent(event);
    } catch (error) {
      logger.warn({ sessionId, type: event.type, err: errorMessage(error) }, "event could not be sent");
    }
  };
}
