/*
 * Checks that stored feedback must be a JSON object and that writes accept only the listed
 * artifact keys.
 */
import { expect, test } from "vitest";
import { deserializeFeedbackPayload, feedbackLedgerWriteRequestSchema } from "./feedback-ledger";

test("a damaged feedback payload reads as nothing", () => {
  expect(deserializeFeedbackPayload("{}")).toEqual({});
  // The first three are valid JSON but not objects; undefined keeps them distinct from a genuine
  // empty payload.
  for (const raw of ["[1,2]", "null", "42", '{"verdict":']) expect(deserializeFeedbackPayload(raw)).toBeUndefined();
  const request = { episodeId: "e1", artifactKey: "review.latest", payload: {} };
  expect(feedbackLedgerWriteRequestSchema.parse(request)).toEqual(request);
  expect(feedbackLedgerWriteRequestSchema.safeParse({ ...request, artifactKey: "lint_report" }).success).toBe(false);
  expect(feedbackLedgerWriteRequestSchema.safeParse({ ...request, payload: [] }).success).toBe(false);
});
