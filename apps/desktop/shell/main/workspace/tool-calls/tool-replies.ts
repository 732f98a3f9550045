import { characterBoundary, errorMessage, validationIssues } from "@tessary/shared-contracts";
import type { z } from "zod";
import type { Logger } from "../../ground/logging/process-logger";
import type { ToolReply } from "./tool-handler";

/** `reason` is for programs; the model reads the output. */
export function refusal(toolId: string, output: string, reason: string, details: object = {}): ToolReply {
  return { title: toolId, output, metadata: { ok: false, reason, ...details } };
}

/** Fits `checkedHandler`, whose parameters it answers for. */
export function refuseParameters(toolId: string, log: Logger) {
  return (error: z.ZodError): ToolReply => {
    const message = validationIssues(error).join("; ");
    log.warn({ err: message }, `${toolId}: invalid params`);
    return refusal(toolId, `参数无效: ${message}`, "invalid_params");
  };
}

export interface FailureTexts {
  /** What failed, as the model reads it before the error: "切面查询失败". */
  output: string;
  reason: string;
  /** "{toolId} failed" when omitted. */
  warning?: string;
}

/** `subject` names in the log what the tool worked on. */
export function failed(toolId: string, log: Logger, texts: FailureTexts, thrown: unknown, subject: object): ToolReply {
  const error = errorMessage(thrown);
  log.warn({ ...subject, err: error }, texts.warning ?? `${toolId} failed`);
  return refusal(toolId, `${texts.output}: ${error}`, texts.reason, { error });
}

/** A reply above this takes so much of a model's window that the run soon ends. */
export const MOST_OUTPUT_CHARACTERS = 60_000;
/** The room for the line that tells what is left out. */
const NOTE_CHARACTERS = 300;

/**
 * As many of the entries as a model can take, the last ones first: callers hand them over in the order of the story.
 * `write` makes the text of some of them; `narrowing` tells the model how to ask for less ("可传 episodeId 缩小范围").
 */
export function latestWithinBounds<Entry>(
  entries: readonly Entry[],
  write: (kept: readonly Entry[]) => string,
  narrowing: string,
): string {
  const fits = (count: number) => write(lastOf(entries, count)).length <= MOST_OUTPUT_CHARACTERS - NOTE_CHARACTERS;
  // Doubled from one up, so that no text is ever written that is much longer than the bound.
  let tooMany = 1;
  while (tooMany <= entries.length && fits(tooMany)) tooMany *= 2;
  if (tooMany > entries.length && fits(entries.length)) return write(entries);
  let kept = Math.floor(tooMany / 2);
  tooMany = Math.min(tooMany, entries.length);
  while (tooMany - kept > 1) {
    const middle = Math.floor((kept + tooMany) / 2);
    if (fits(middle)) kept = middle;
    else tooMany = middle;
  }
  return `${write(lastOf(entries, kept))}\n（内容过长：更早的 ${entries.length - kept} 项未列出。${narrowing}）`;
}

const lastOf = <Entry>(entries: readonly Entry[], count: number) => entries.slice(entries.length - count);

/** The beginning of a text; `readOn` tells the model where the rest is found. */
export function beginningWithinBounds(text: string, readOn: string): string {
  if (text.length <= MOST_OUTPUT_CHARACTERS) return text;
  const end = characterBoundary(text, MOST_OUTPUT_CHARACTERS - NOTE_CHARACTERS);
  return `${text.slice(0, end)}\n（内容过长：其后 ${text.length - end} 字未列出。${readOn}）`;
}

/** The metadata of an agent's call is stored with its conversation and sent to the page. */
const MOST_STORED_CHARACTERS = 1_000_000;

/** Whether the entries may go into the metadata whole. Programs call without a session and get everything. */
export function fitsConversation(sessionId: string, entries: readonly unknown[]): boolean {
  if (sessionId === "") return true;
  let characters = 0;
  return entries.every((entry) => {
    characters += JSON.stringify(entry).length;
    return characters <= MOST_STORED_CHARACTERS;
  });
}
