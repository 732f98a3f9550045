/*
 * Runs a turn as a series of steps: narrow the tools to the policy, ask the model, then either
 * close or continue on a plain answer, or run the tool calls and feed their results back. The
 * conversation is the shared state that each step reads and extends. The active skill, the owed
 * closing and the two failure counters carry over from one step to the next. Calls are recorded
 * before their results, and an abort is checked between these stages.
 */
import { randomUUID } from "node:crypto";
import { givenFields, type SessionMessage } from "@tessary/shared-contracts";
import type { GenerateReply } from "../contracts/model-call";
import type { LoopOptions } from "../contracts/run-loop";
import type { ToolContext } from "../contracts/tool";
import { throwIfAborted } from "../runs/abort";
import { logger } from "../runs/logger";
import { filterToolsForPolicy, type ToolPolicy } from "../tools/tool-policy";
import {
  readActiveSkillMetadata,
  readLatestActiveSkillMetadata,
  resolveLatestActiveSkillMetadata,
} from "./active-skill";
import { askModel } from "./ask-model";
import { createRunConversation } from "./run-conversation";
import { appendToolDescriptions } from "./system-prompt";
import { argumentFault, runToolCall, toolMessage } from "./tool-call";

export const MAX_CONSECUTIVE_LENGTH_STOPS = 3;
export const MAX_CONSECUTIVE_TOOL_ERRORS = 3;

const CONTINUATION = "Continue from where you left off. Execute the next step using the appropriate tool.";
const CLOSING_REMINDER =
  "你停下来向用户呈现结果前，必须先调用 present_result 工具声明这次停是否在等用户确认意图（awaiting_intent_confirmation 参数）。请重新呈现并用 present_result 收尾。";
const DECLINED = "模型拒绝回答，没有说明原因。可以换一种说法，或换一个模型再试。";
const NOTHING_SAID = "模型没有写下任何回答。";
const CANCELLED_CALL = "Tool call cancelled: the run was stopped by the user before this tool executed.";

/**
 * One turn of an agent: the model answers, its tool calls run, their results go back to the model, until it stops.
 * Answers the messages that the turn produced. It fails when it is aborted or a model call fails for good; a tool never
 * makes it fail.
 */
export async function runLoop(options: LoopOptions): Promise<SessionMessage[]> {
  const { abort, maxSteps, behaviorMode } = options;
  const conversation = createRunConversation(options);
  // Only what goes through here reaches onMessage. The closing reminder is added to the
  // conversation directly, so the model reads it but the listener is not told.
  const record = (message: SessionMessage) => {
    conversation.add(message);
    options.onMessage?.(message);
  };

  // Resolved before the first step, whose policy already depends on it. Later a tool result's
  // metadata may replace it.
  let activeSkill = await resolveLatestActiveSkillMetadata(options, readLatestActiveSkillMetadata(options.messages));
  // Whoever plans or discusses has to say whether a stop waits for the author. One reminder has to be enough.
  let owesClosing = behaviorMode === "plan" || behaviorMode === "discuss";
  let lengthStops = 0;
  let failedSteps = 0;

  for (let step = 1; step <= maxSteps; step++) {
    throwIfAborted(abort);
    // Built anew in each step, because a tool of the step before may have changed the active
    // skill. The same policy filters what the model is shown and is checked again when a call
    // runs.
    const policy: ToolPolicy = {
      sessionMode: options.permissionMode,
      activeSkillAllowedTools: activeSkill?.allowedTools,
      activeSkillPermission: activeSkill?.permission,
    };
    const tools = filterToolsForPolicy({ tools: options.tools, ...policy });
    const systemPrompt = appendToolDescriptions(options.systemPrompt, tools);
    const { id, reply } = await askModel(options, { systemPrompt, tools, conversation, record });
    const { finishReason } = reply;
    const faults = reply.toolCalls?.map((call) => argumentFault(call, finishReason)) ?? [];
    // Faulty arguments become an empty object in a copy, so the recorded call still holds valid
    // JSON. The positions match those of the faults, which runToolCall gets by index.
    const toolCalls = reply.toolCalls?.map((call, at) => (faults[at] ? { ...call, arguments: "{}" } : call)) ?? [];

    // On the last step no model call would be left to answer the reminder, so the reply is kept as
    // it is. An answer cut off by length is left to the branch below.
    if (toolCalls.length === 0 && finishReason !== "length" && owesClosing && step < maxSteps) {
      owesClosing = false;
      conversation.add(userMessage(CLOSING_REMINDER));
      continue;
    }
    if (toolCalls.length === 0) {
      // The counter rises only on a length stop. With a limit of 3, the first two cut answers are
      // continued; the third makes 3 < 3 false, so it gets its closing note and ends the turn.
      const goesOn = finishReason === "length" && ++lengthStops < MAX_CONSECUTIVE_LENGTH_STOPS;
      record(assistantMessage(id, goesOn ? reply : { ...reply, content: lastWords(reply, options) }));
      if (!goesOn) break;
      record(userMessage(CONTINUATION));
      continue;
    }
    record(assistantMessage(id, { ...reply, toolCalls }));
    lengthStops = 0;

    // A stop that came while the model was answering still gives each recorded call a result
    // before the throw, so none is left unanswered.
    if (abort.aborted) for (const call of toolCalls) record(toolMessage(call, CANCELLED_CALL));
    throwIfAborted(abort);
    const context = toolContext(options);
    // The calls run side by side, yet Promise.all keeps their order, so results are recorded as
    // the model asked for them. Since runToolCall turns failures into results, one bad call does
    // not discard the others.
    const outcomes = await Promise.all(
      toolCalls.map((call, at) => runToolCall(call, { tools: options.tools, policy, context, fault: faults[at] })),
    );
    for (const { message } of outcomes) {
      record(message);
      const metadata = message.toolResults?.[0]?.metadata;
      activeSkill = readActiveSkillMetadata(metadata) ?? activeSkill;
      if (metadata?.presentResult) owesClosing = false;
    }
    // Checked only after the results are recorded, so that finished work is in the conversation
    // when the turn is aborted.
    throwIfAborted(abort);

    // A failure is known only by its "Error:" prefix, which runToolCall writes. Changing that
    // prefix there would silently switch off this count.
    const errors = outcomes.flatMap(({ message }) => /^Error:\s*(.*)/s.exec(message.content)?.[1] ?? []);
    // Only a step whose calls all failed counts. One success among three calls sets the count back
    // to 0.
    failedSteps = errors.length === outcomes.length ? failedSteps + 1 : 0;
    if (failedSteps === MAX_CONSECUTIVE_TOOL_ERRORS) {
      logger.warn({ sessionId: options.sessionId }, "too many consecutive tool errors, breaking loop");
      const content = `连续 ${failedSteps} 次都没有做成，先停在这里。最后一次的原因：${errors.at(-1)}`;
      // A spawned run fails towards its caller, while the author's own run ends with the reason as
      // an ordinary answer.
      if (options.spawnDepth) throw new Error(content);
      record(assistantMessage(randomUUID(), { content, finishReason: "stop" }));
      break;
    }
    if (outcomes.some(({ terminal }) => terminal)) break;
  }
  return conversation.produced();
}

/** Half an answer must not pass for a whole one. */
const CUT_SHORT: Partial<Record<GenerateReply["finishReason"], string>> = {
  content_filter: "（服务商的过滤器在这里截断了回答。）",
  length: "（回答太长，到这里停下了。）",
};

/**
 * The author's turn never ends in an empty message: they would wait for an answer that is not coming. A child's words are
 * taken for its work, so that it says nothing, or fails with the model's refusal.
 */
function lastWords({ content, refusal, finishReason }: GenerateReply, { spawnDepth }: LoopOptions): string {
  const cutShort = CUT_SHORT[finishReason];
  if (content.trim()) return cutShort ? `${content}\n\n${cutShort}` : content;
  // Without a refusal or a filter stop this is false or empty, so the lines below fall through to
  // their own defaults.
  const declined = refusal || (finishReason === "content_filter" && DECLINED);
  if (!spawnDepth) return declined || NOTHING_SAID;
  if (declined) throw new Error(declined);
  return "";
}

function toolContext(options: LoopOptions): ToolContext {
  const { sessionId, projectPath, abort, skillExecutor, spawnDepth = 0 } = options;
  const { emitChildEvent, emitChainEvent, emitConfirmation } = options;
  return {
    sessionId,
    projectPath,
    abort,
    skillExecutor,
    spawnDepth,
    emitChildEvent,
    emitChainEvent,
    emitConfirmation,
  };
}

function userMessage(content: string): SessionMessage {
  return { id: randomUUID(), role: "user", content, createdAt: Date.now() };
}

function assistantMessage(id: string, reply: GenerateReply): SessionMessage {
  const { content, toolCalls, reasoning, reasoningSignature, reasoningBlocks, modelRef, fallbackTrace } = reply;
  // Optional fields are left out rather than stored empty: an empty list of calls adds no key.
  return {
    id,
    role: "assistant",
    content,
    ...(toolCalls?.length && { toolCalls }),
    ...givenFields({ reasoning, reasoningSignature, reasoningBlocks }),
    ...(modelRef && { generatedBy: { ...modelRef, ...(fallbackTrace && { fallbackFrom: fallbackTrace }) } }),
    createdAt: Date.now(),
  };
}
