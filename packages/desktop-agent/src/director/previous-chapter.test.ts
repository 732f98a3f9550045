/*
 * Checks how the previous episode's feedback is found and read from a replaced ledger tool, and
 * how the three formatters boil it down for the prompt. Damaged data is mixed into the input on
 * purpose, as it has to be passed over without an error.
 */
import { afterEach, expect, it, vi } from "vitest";
import { answerTools } from "../../../../tests/support/tools-in-memory";
import { logger } from "../runs/logger";
import {
  formatAuditFindingsFromReview,
  formatCompletenessFeedback,
  formatEmotionVerifyFeedback,
  resolvePrevEpisodeFeedback,
} from "./previous-chapter";

logger.level = "silent";
afterEach(() => vi.restoreAllMocks());

it("reads the feedback on the episode before, and passes over what is damaged", async () => {
  // Only the second emotion result should survive: the review is marked corrupt, the first emotion
  // result is overtaken by a later one, an array is no record, and neither is a bare string.
  const entries = [
    { artifactKey: "review.latest", corruptPayload: true },
    { artifactKey: "emotion_verify_result", payload: { flags: ["旧"] } },
    { artifactKey: "emotion_verify_result", payload: { flags: ["平"] } },
    { artifactKey: "completeness_verify_result", payload: [] },
    "damaged",
  ];
  const calls = answerTools({ feedback_ledger_read: () => ({ entries }) });
  // Out of order and with a null, so that the previous episode must be found by its index and not
  // by its position.
  const outlines = [null, { id: "e3", index: 3 }, { id: "e1", index: 1 }, { id: "e0", index: 0 }];
  expect(await resolvePrevEpisodeFeedback("e1", outlines, "/长夜")).toEqual({
    emotionVerifyFeedback: { flags: ["平"] },
  });
  expect(calls).toEqual([{ id: "feedback_ledger_read", parameters: { episodeId: "e0" } }]);
  // The first episode, one behind a gap (index 3 without a 2) and an unknown one. The call count
  // below shows that the ledger is not read for them.
  for (const first of ["e0", "e3", "unknown"]) {
    expect(await resolvePrevEpisodeFeedback(first, outlines, "/长夜")).toBeUndefined();
  }
  expect(calls).toHaveLength(1);
});

it("tells the director only what calls for a change", () => {
  const finding = { severity: "warn", quote: "灯", location: "末场", explanation: "太早" };
  const review = (...findings: object[]) => ({ dimensions: [null, { findings }] });
  expect(formatAuditFindingsFromReview(review({ ...finding, severity: "info" }, { ...finding, quote: "" }))).toBe("");
  expect(formatAuditFindingsFromReview(review({ ...finding, subClass: "套话" }))).toBe(
    JSON.stringify([{ dimension: "", ...finding, subClass: "套话" }]),
  );
  // A degraded check without flags or setpoints gives the director nothing to act on.
  expect(formatEmotionVerifyFeedback({ flags: [], adjustedSetpoints: [], degraded: true })).toBe("");
  expect(formatEmotionVerifyFeedback({ flags: ["平"], degraded: false })).toBe('{"flags":["平"],"degraded":false}');
  expect(formatCompletenessFeedback({ findings: ["damaged"] })).toBe("");
  expect(formatCompletenessFeedback({ findings: [finding] })).toBe(JSON.stringify([finding]));
});
