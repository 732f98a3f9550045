/*
 * Puts an existing and a new condensed claim before the model in a single call and turns the reply
 * into a schema-checked verdict.
 */
import {
  bracketSpan,
  type CraftDisputeVerdictOutput,
  craftDisputeVerdictOutputSchema,
  parseJson,
} from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import { buildDisputeUserPrompt, DISPUTE_SYSTEM_PROMPT } from "./prompts/judge-dispute";
import type { AskModel } from "./run-end";

const DISPUTE_MAX_TOKENS = 1024;

/** Whether the two claims teach the opposite. Undefined when there is no verdict, which is not the same as no dispute. */
export async function judgeDispute(
  existingCondensed: string,
  newCondensed: string,
  { ask, log }: { ask: AskModel; log: Logger },
): Promise<CraftDisputeVerdictOutput | undefined> {
  const reply = await ask({
    slot: "review-judge",
    system: DISPUTE_SYSTEM_PROMPT,
    user: buildDisputeUserPrompt(existingCondensed, newCondensed),
    maxTokens: DISPUTE_MAX_TOKENS,
  });
  // A failed call is logged and not thrown, unlike in claim extraction, where it ends the reading.
  if ("failure" in reply) {
    log.warn({ err: reply.failure }, "craft distill: dispute judge failed - treating as no dispute");
    return undefined;
  }
  if (reply.finishReason === "length") return undefined;
  // safeParse does not throw, so a reply that does not fit the schema ends as undefined too,
  // without a log line.
  return craftDisputeVerdictOutputSchema.safeParse(parseJson(bracketSpan(reply.text) ?? "")).data;
}
