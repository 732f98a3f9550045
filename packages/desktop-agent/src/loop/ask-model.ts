import { randomUUID } from "node:crypto";
import type { GenerationDelta } from "@tessary/model-protocols";
import { errorMessage, isRecord, type SessionMessage } from "@tessary/shared-contracts";
import { isContextOverflowSeamError } from "../context/overflow-errors";
import type { GenerateReply } from "../contracts/model-call";
import type { LoopOptions } from "../contracts/run-loop";
import type { ToolDefinition } from "../contracts/tool";
import { throwIfAborted } from "../runs/abort";
import { logger } from "../runs/logger";
import type { RunConversation } from "./run-conversation";

interface ModelStep {
  systemPrompt: string;
  tools: readonly ToolDefinition[];
  conversation: RunConversation;
  record: (message: SessionMessage) => void;
}

/** Text that arrived of an answer which may never be finished. */
interface ArrivedText {
  text: string;
  reasoning: string;
}

/**
 * One answer of the model, under the id that its streamed pieces carry. Whatever ends it early, a stop, a broken stream
 * or a full disk, the text that the author already saw is recorded before the failure goes on.
 */
export async function askModel(options: LoopOptions, step: ModelStep): Promise<{ id: string; reply: GenerateReply }> {
  const { abort, emitDelta, generate } = options;
  const { systemPrompt, tools, conversation } = step;
  let sent = await conversation.fit(step);

  const id = randomUUID();
  const arrived: ArrivedText = { text: "", reasoning: "" };
  const onDelta = ({ type, delta, toolName }: GenerationDelta) => {
    if (type !== "tool") arrived[type] += delta;
    emitDelta?.({ messageId: id, channel: type, delta, ...(toolName && { toolName }) });
  };
  const ask = () => generate({ ...sent, systemPrompt, tools, abort, onDelta: emitDelta && onDelta });

  try {
    const reply = await ask().catch((error: unknown) => {
      if (!isContextOverflowSeamError(error)) throw error;
      sent = conversation.cutForOverflow(error, sent);
      return ask();
    });
    conversation.calibrate(step, sent, reply.usage?.promptTokens);
    // Calls that already arrived get results that say so; an answer without any ends here.
    if (!reply.toolCalls?.length) throwIfAborted(abort);
    return { id, reply };
  } catch (error) {
    persistAbortedPartial(id, readStreamInterrupted(error) ?? arrived, step.record);
    throw error;
  }
}

/** The text that a broken stream's error carries. */
export function readStreamInterrupted(error: unknown): ArrivedText | undefined {
  if (!isRecord(error) || error.name !== "StreamInterruptedError") return undefined;
  const { accumulatedText: text, accumulatedReasoning: reasoning } = error;
  return { text: typeof text === "string" ? text : "", reasoning: typeof reasoning === "string" ? reasoning : "" };
}

function persistAbortedPartial(id: string, { text, reasoning }: ArrivedText, record: ModelStep["record"]): void {
  if (!text && !reasoning) return;
  try {
    record({
      id,
      role: "assistant",
      content: text,
      ...(reasoning && { reasoning }),
      kind: "aborted_partial",
      createdAt: Date.now(),
    });
  } catch (error) {
    logger.error(
      { err: errorMessage(error) },
      "runLoop: persistAbortedPartial failed (partial content not persisted; original error preserved)",
    );
  }
}
