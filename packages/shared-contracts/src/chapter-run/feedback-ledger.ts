import { z } from "zod";
import { parseJson } from "../model-replies/json-candidates";
import { freeMap, nonEmptyText } from "../record-rules/field-rules";
import { recordOf } from "../text/record";

/** The review results of an accepted chapter that outlive its run, in the order in which they are written. */
export const FEEDBACK_LEDGER_ARTIFACT_KEYS = [
  "review.latest",
  "emotion_verify_result",
  "completeness_verify_result",
] as const;
const artifactKey = z.enum(FEEDBACK_LEDGER_ARTIFACT_KEYS);
export type FeedbackLedgerArtifactKey = z.infer<typeof artifactKey>;

export const feedbackLedgerPayloadSchema = freeMap;
export type FeedbackLedgerPayload = z.infer<typeof feedbackLedgerPayloadSchema>;

export const feedbackLedgerWriteRequestSchema = z.object({
  episodeId: nonEmptyText,
  artifactKey,
  payload: feedbackLedgerPayloadSchema,
});
export type FeedbackLedgerWriteRequest = z.infer<typeof feedbackLedgerWriteRequestSchema>;

/** Without a key, all results of the episode. */
export const feedbackLedgerReadRequestSchema = z.object({
  episodeId: nonEmptyText,
  artifactKey: artifactKey.optional(),
});
export type FeedbackLedgerReadRequest = z.infer<typeof feedbackLedgerReadRequestSchema>;

export function serializeFeedbackPayload(payload: FeedbackLedgerPayload): string {
  return JSON.stringify(payload);
}

/** Nothing for a damaged row, which its reader then reports. */
export function deserializeFeedbackPayload(raw: string): FeedbackLedgerPayload | undefined {
  return recordOf(parseJson(raw));
}
