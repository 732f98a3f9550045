/*
 * Finds the chapter before the given one, reads its stored review results from the feedback ledger
 * and turns them into JSON for the prompt. Control runs from the outlines to the previous id, then
 * through one tool call to the payloads by artifact key; the formatters are called separately on
 * the single payloads. They accept a missing payload and answer with an empty text, so absent
 * feedback needs no special handling by the caller.
 */
import { givenFields, isFilledText, recordOf, recordsIn, textsIn } from "@tessary/shared-contracts";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";

type Payload = Record<string, unknown>;

/** What the reviews of a chapter found, as they were stored. */
export interface PreviousFeedback {
  auditFindings?: Payload;
  emotionVerifyFeedback?: Payload;
  completenessFeedback?: Payload;
}

/** The feedback on the chapter before this one. The first has none, nor has one behind a gap in the outlines. */
export async function resolvePrevEpisodeFeedback(
  episodeId: string,
  episodeOutlines: unknown,
  projectPath: string,
): Promise<PreviousFeedback | undefined> {
  const outlines = recordsIn(episodeOutlines);
  // The order comes from the stored index, not from the position in the list.
  const index = outlines.find(({ id }) => id === episodeId)?.index;
  if (typeof index !== "number" || index <= 0) return undefined;
  // Only the index directly before counts: for index 3 without a 2 the result is undefined, even
  // if a 1 exists.
  const previousId = outlines.find((outline) => outline.index === index - 1)?.id;
  return isFilledText(previousId) ? fetchPrevEpisodeFeedback(projectPath, previousId) : undefined;
}

export async function fetchPrevEpisodeFeedback(
  projectPath: string,
  episodeId: string,
): Promise<PreviousFeedback | undefined> {
  const warning = "fetchPrevEpisodeFeedback: feedback_ledger_read failed → the director plans without feedback";
  const details = { episodeId };
  const { metadata } = await callTool("feedback_ledger_read", { episodeId }, { projectPath, warning, details });
  // An answer without a list of entries counts as no feedback.
  if (!Array.isArray(metadata?.entries)) return undefined;
  // A later entry replaces an earlier one of the same key. Corrupt entries and payloads that are
  // no records are skipped before this, so they do not wipe out a good one that came earlier.
  const payloads = new Map<unknown, Payload>();
  for (const { artifactKey, payload, corruptPayload } of recordsIn(metadata.entries)) {
    if (corruptPayload === true) {
      logger.warn(
        { artifactKey, episodeId },
        "fetchPrevEpisodeFeedback: ledger payload corrupt (bad JSON) → skip (treat as empty)",
      );
      continue;
    }
    const stored = recordOf(payload);
    if (stored) payloads.set(artifactKey, stored);
  }
  return givenFields({
    auditFindings: payloads.get("review.latest"),
    emotionVerifyFeedback: payloads.get("emotion_verify_result"),
    completenessFeedback: payloads.get("completeness_verify_result"),
  });
}

/** The findings that called for a change, as JSON; empty without any. */
export function formatAuditFindingsFromReview(review: Payload | undefined): string {
  // Dimensions and findings may both be damaged, so each level keeps only its records. A finding
  // without a filled quote, location or explanation is dropped even when it blocks; a dimension
  // without a name stays, under an empty one.
  const findings = recordsIn(review?.dimensions).flatMap(({ name, findings }) =>
    recordsIn(findings)
      .filter(({ severity }) => severity === "block" || severity === "warn")
      .filter(({ quote, location, explanation }) => [quote, location, explanation].every(isFilledText))
      .map(({ severity, quote, location, explanation, subClass }) => ({
        dimension: typeof name === "string" ? name : "",
        severity,
        quote,
        location,
        explanation,
        ...(typeof subClass === "string" && { subClass }),
      })),
  );
  return jsonOfItems(findings);
}

/**
 * Being degraded is no reason for feedback by itself; it only accompanies flags or setpoints. With
 * setpoints alone, flags are still written, as an empty list.
 */
export function formatEmotionVerifyFeedback(verification: Payload | undefined): string {
  const flags = textsIn(verification?.flags);
  const adjustedSetpoints = recordsIn(verification?.adjustedSetpoints);
  if (flags.length === 0 && adjustedSetpoints.length === 0) return "";
  const degraded = verification?.degraded;
  return JSON.stringify({
    flags,
    ...(adjustedSetpoints.length > 0 && { adjustedSetpoints }),
    ...(typeof degraded === "boolean" && { degraded }),
  });
}

/**
 * Takes the findings as they were stored, without the tests of severity and content that audit
 * findings go through.
 */
export function formatCompletenessFeedback(check: Payload | undefined): string {
  return jsonOfItems(recordsIn(check?.findings));
}

/**
 * An empty list gives an empty text, not "[]".
 */
function jsonOfItems(items: readonly object[]): string {
  return items.length > 0 ? JSON.stringify(items) : "";
}
