/*
 * Turns the artifacts of the drafting and reviewing nodes into what the window shows: a line key
 * with its values, a brief card, a route decision or a list of findings. Nearly all projectors are
 * wrapped by fromArtifact, so their bodies start from a record whose fields are still unknown and
 * are read through textIn, numCount, recordsIn and capped. The guard's projector stands apart
 * because it also needs what the run has stored. Those that list findings build their own rows and
 * hand them to reviewSummary, which applies the cap on rows.
 */
import {
  type ChainFindingRow,
  type ChainNodeArtifactSummary,
  type ChapterBrief,
  listOf,
  recordOf,
  recordsIn,
  textIn,
} from "@tessary/shared-contracts";
import { recountDraftWordCount } from "../draft/edited-draft";
import { reviewDimensions } from "../review-findings";
import { REVISION_GUARD_KEY } from "../revision-guard";
import {
  CHAIN_ARTIFACT_BRIEF_CARD_CHAR_CAP,
  capped,
  fromArtifact,
  lineOf,
  MISSING_SUMMARY,
  numCount,
  type Projector,
  rowsCapped,
} from "./line-parts";

export const briefCompilerProjector = fromArtifact((brief) => {
  // The whole serialized brief is measured, in UTF-16 units, and the cap itself still fits: 8192
  // gives a card, 8193 gives a line with n = 8193.
  const { length } = JSON.stringify(brief);
  if (length > CHAIN_ARTIFACT_BRIEF_CARD_CHAR_CAP) return lineOf("briefTooLong", { n: length });
  // The node has checked it: a brief that does not fit the record is an error, which is told otherwise.
  return { kind: "brief-card", brief: brief as ChapterBrief };
});

export const briefReviewerProjector = fromArtifact((review) => {
  const rows = recordsIn(review.findings).map(({ dimension, severity, grounding, note }) => ({
    label: capped(dimension),
    severity: textIn(severity) || "soft",
    quote: capped(grounding),
    note: capped(note),
  }));
  return reviewSummary(review, rows);
});

export const revisionOptimizerProjector = fromArtifact((artifact) => {
  // Failure is asked first, then the no-op, and only then the change, so an artifact of a failed
  // run never reads as an intent to revise.
  if (artifact.optimizer_failed === true)
    return lineOf("intentFailed", { reason: capped(artifact.message) || { key: "reasonUnknown" } });
  if (artifact.optimizerNoOp === true) return lineOf("nothingToRevise");
  const change = capped(recordOf(artifact.change)?.summary);
  if (change === "") return MISSING_SUMMARY;
  // The anchor only has to be a record; even an empty one makes this a revision of a selection.
  if (recordOf(recordOf(artifact.scope)?.anchor)) return lineOf("reviseSelection", { change });
  return lineOf("reviseChapter", { change });
});

const SUSPENSIONS: Readonly<Record<string, string>> = {
  verify_exhausted: "sourcesIncomplete",
  research_contradiction: "sourcesContradict",
};

export const draftWriterProjector = fromArtifact((artifact, { stateKey }) => {
  // The state key tells a research result from a draft. A research brief that is not suspended has
  // no line of its own and counts as missing.
  if (stateKey === "research_brief") {
    const suspension = recordOf(artifact.suspended);
    if (!suspension) return MISSING_SUMMARY;
    const cause = { key: SUSPENSIONS[textIn(suspension.kind)] ?? "reasonUnknown" };
    return lineOf("researchSuspended", { cause, n: numCount(suspension.rounds) });
  }
  const passage = textIn(artifact.passageText);
  // A blank passage counts as none, so " " falls through to the chapter's text. Words are
  // recounted from the text itself: a one-character text with wordCount 2100 is told as 1.
  if (passage.trim() !== "") return lineOf("passageWritten", { n: recountDraftWordCount(passage) });
  const words = recountDraftWordCount(textIn(artifact.text));
  const title = capped(artifact.title);
  return title ? lineOf("chapterWritten", { title, n: words }) : lineOf("untitledWritten", { n: words });
});

const GUARD_VERDICTS: Readonly<Record<string, string>> = {
  clean: "meaningKept",
  "soft-violation": "meaningSlightlyOff",
  "hard-violation": "meaningOff",
};

/** A passage that may pass is returned as the new draft, and the guard's record of it then lies in the run. */
export const revisionGuardProjector: Projector = ({ artifacts }, { stateKey, artifact }) => {
  // Under its own key the result is the verdict, and what the run holds there may come from an
  // earlier lap. Under another key the result is the draft, so the verdict is taken from the run.
  const stored = stateKey === REVISION_GUARD_KEY ? undefined : artifacts[REVISION_GUARD_KEY];
  const record = recordOf(stored ?? artifact);
  const verdict = textIn(record?.verdict);
  if (!record || verdict === "") return MISSING_SUMMARY;
  if (record.skipped === true) return lineOf("guardSkipped");
  const summary = capped(record.summary);
  const known = GUARD_VERDICTS[verdict];
  // A verdict outside the table is shown as it stands. Parts that come out as "" are dropped by
  // lineOf.
  return lineOf(
    "guard",
    { verdict: known ? { key: known } : verdict },
    record.forceAccepted === true ? { key: "passedByAuthor" } : "",
    { key: "findings", values: { n: listOf(record.findings).length } },
    summary && `——${summary}`,
  );
};

export const lintProjector = fromArtifact(({ summary, degraded, issues }) => {
  const counts = recordOf(summary);
  if (!counts) return MISSING_SUMMARY;
  // This must precede the test for zero: a chapter that was not scanned also counts no hits and
  // would be told as clean.
  if (degraded === true) return lineOf("lintMissing");
  const total = numCount(counts.total);
  if (total === 0) return lineOf("lintClean");
  const levels = { high: numCount(counts.high), medium: numCount(counts.medium), low: numCount(counts.low) };
  // Entries that are no records are skipped, so for ["?", { title }] the second one is named.
  const [top] = recordsIn(issues);
  const first = top ? { key: "lintFirst", values: { title: capped(top.title) } } : "";
  return lineOf("lintHits", { n: total, ...levels }, first);
});

export const multiReviewProjector = fromArtifact((review) => {
  // Each finding becomes one row that repeats its dimension's name, as in "叙事/视角"; without a
  // subclass the name stands alone.
  const rows = reviewDimensions(review).flatMap(({ name, findings }) =>
    findings.map(({ subClass, severity, quote, explanation }) => ({
      label: [textIn(name), ...(textIn(subClass) ? [textIn(subClass)] : [])].join("/"),
      severity: textIn(severity) || "info",
      quote: capped(quote),
      note: capped(explanation),
    })),
  );
  return reviewSummary(review, rows);
});

function reviewSummary(
  { verdict, summary }: Record<string, unknown>,
  rows: readonly ChainFindingRow[],
): ChainNodeArtifactSummary {
  // An empty verdict leaves the field out altogether, while an empty summary stays as "". Of 60
  // rows 50 are kept and total still says 60.
  const said = capped(verdict);
  return { kind: "findings", ...(said && { verdict: said }), summary: capped(summary), ...rowsCapped(rows) };
}

export const completenessProjector = fromArtifact(({ findings, summary, degraded }) => {
  // Here the verdict belongs to the single finding and fills the severity column; the review as a
  // whole has one only when it is degraded.
  const rows = recordsIn(findings).map(({ entityLabel, entityId, verdict, quote, explanation }) => ({
    label: capped(entityLabel) || capped(entityId),
    severity: textIn(verdict),
    quote: capped(quote),
    note: capped(explanation),
  }));
  return reviewSummary({ verdict: degraded === true ? "degraded" : "", summary }, rows);
});

export const routeProjector = fromArtifact(({ decision, reason }) => {
  const decided = capped(decision);
  return decided ? { kind: "route-decision", decision: decided, reason: capped(reason) } : MISSING_SUMMARY;
});
