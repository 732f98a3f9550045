/*
 * Turns the snapshot of a run into the summary handed to its callers. Artifacts are untyped here,
 * so each is narrowed or parsed before use, and a malformed one mostly leads to a missing field
 * and not to an error. The route decision and the kind of pause then settle which groups of fields
 * are filled: findings and proposals for an escalation or acceptance, or the material for a
 * checkpoint. All of it goes through one final step that removes the undefined fields.
 */
import {
  arcBeatSchema,
  archiveIssueSchema,
  type ChapterAcceptance,
  compileReportSchema,
  type EscalateFinding,
  fieldPatchEntrySchema,
  givenFields,
  isFilledText,
  recordOf,
  recordsIn,
  researchSuspensionSchema,
  storyTimeDriftWarningSchema,
  textIn,
  validItems,
} from "@tessary/shared-contracts";
import { readingFaults } from "../chapter-runs/failed-axes";
import {
  CHAIN_ID_KEY,
  type ChainRunSummary,
  type CheckpointStage,
  type PlanEscalation,
  type RunSnapshot,
  type StorySyncProposal,
} from "../contracts/chapter-chain";
import { DRAFT_KEY, REVIEW_KEY } from "./artifact-keys";
import { PLAN_REVIEW_KEY } from "./brief-review";
import { recountDraftWordCount } from "./draft/edited-draft";
import { formatLintReportDigest } from "./lint-digest";
import { isLintSourceMechanicallyConfirmed } from "./lint-findings";
import { LINT_REPORT_KEY } from "./lint-node";
import { projectAuditFindings, reviewDimensions } from "./review-findings";
import { REVISION_GUARD_KEY } from "./revision-guard";
import { ROUTE_CONTRACT, ROUTE_DECISION_KEY } from "./route";

/** What every caller of a chapter run is told of it: its outcome, and at a pause all that the author has to decide on. */
export function summarizeRunSnapshot(
  run: RunSnapshot,
  pauseHint: { pausedStage?: CheckpointStage } = {},
): ChainRunSummary {
  const { artifacts, status, errors = [] } = run;
  // Undefined until the route has decided, which switches off all the fields below that depend on
  // a decision.
  const route = routeDecisionOf(artifacts[ROUTE_DECISION_KEY]);
  const { verdict } = recordOf(artifacts[REVIEW_KEY]) ?? {};
  const { title, text } = recordOf(artifacts[DRAFT_KEY]) ?? {};
  const research = recordOf(artifacts.research_brief);
  // Tells the two kinds of escalation apart: with this decision the review's findings are passed
  // on, without it the plan review is asked for the reason.
  const isEscalated = route?.decision === "escalate_user";
  // An escalation pause and a checkpoint pause exclude each other, so a caller gets the fields of
  // one or the other.
  const isEscalatePause = status === "paused" && run.escalatePause === true;
  // A model that fails while the text is read back does not end the run, and nobody would know what the ledgers lack.
  const unread = status === "completed" ? readingFaults(artifacts) : [];

  // Fields that are undefined are left out altogether, while empty strings and empty lists stay.
  // That is why the helpers below return undefined for what should not appear.
  return givenFields<ChainRunSummary>({
    status,
    routeDecision: route,
    reviewVerdict: typeof verdict === "string" ? verdict : undefined,
    draftTitle: typeof title === "string" ? title : undefined,
    draftWordCount: typeof text === "string" ? recountDraftWordCount(text) : undefined,
    draftText: typeof text === "string" ? text : undefined,
    errors: unread.length > 0 ? [...errors, ...unread] : errors,
    // Put there by the engine alone, from what the caller's own acceptance has answered.
    chapter_accept: recordOf(artifacts.chapter_accept) as ChapterAcceptance | undefined,
    escalateFindings: isEscalated ? extractEscalateFindings(artifacts[REVIEW_KEY]) : undefined,
    escalatePause: onlyTrue(isEscalatePause),
    planEscalate: isEscalatePause && !isEscalated ? planEscalationOf(artifacts[PLAN_REVIEW_KEY]) : undefined,
    planReviewSkipped: onlyTrue(recordOf(artifacts[PLAN_REVIEW_KEY])?.skipped === true),
    storySync: isEscalated || route?.decision === "accept_as_truth" ? storySyncOf(run) : undefined,
    arcEmergenceBeats: validItems(arcBeatSchema, recordOf(artifacts.arc_emergence)?.beats),
    archiveIssues: unlessEmpty(validItems(archiveIssueSchema, recordOf(research?.verdict)?.archive_issues)),
    driftWarnings: unlessEmpty(validItems(storyTimeDriftWarningSchema, recordOf(artifacts.storytime_drift)?.warnings)),
    compileReport: compileReportSchema.safeParse(artifacts.compile_report).data,
    lintUnresolved: onlyTrue(hasConfirmedLintFinding(artifacts[REVIEW_KEY], artifacts[LINT_REPORT_KEY])),
    derivationStale: onlyTrue(route?.decision === "accept_as_truth" && isFilledText(text) && hasFailedAfterRoute(run)),
    ...(status === "paused" && !isEscalatePause && checkpointPause(run, pauseHint.pausedStage)),
  });
}

function onlyTrue(isSo: boolean): true | undefined {
  // False becomes undefined, so a flag is either true or absent.
  return isSo || undefined;
}

function unlessEmpty<Item>(items: Item[]): Item[] | undefined {
  // An empty list is left out, so its presence means there is something to show. The arc beats are
  // not passed through here and come back even when empty.
  return items.length > 0 ? items : undefined;
}

function routeDecisionOf(artifact: unknown): ChainRunSummary["routeDecision"] {
  const { decision, reason, deviation } = recordOf(artifact) ?? {};
  // Any string is let through. The conditions in the summary compare it with the exact names, so
  // another wording is shown to the caller but triggers none of them.
  if (typeof decision !== "string") return undefined;
  return {
    decision,
    reason: textIn(reason),
    ...(deviation === true && { deviation }),
  };
}

/** What the reviewer wants changed; undefined when there is nothing of that kind. */
export function extractEscalateFindings(review: unknown): EscalateFinding[] | undefined {
  return unlessEmpty(projectAuditFindings(review));
}

function planEscalationOf(planReview: unknown): PlanEscalation | undefined {
  const { verdict, summary, findings } = recordOf(planReview) ?? {};
  // Any other verdict gives no escalation, even if the run is paused for one.
  if (verdict !== "escalate") return undefined;
  // Everything but an exact "hard" is read as "soft", and texts that are missing become empty
  // strings. An empty record thus still makes a complete finding.
  return {
    verdict,
    loopLabel: "plan",
    summary: textIn(summary),
    findings: recordsIn(findings).map(({ dimension, severity, grounding, note }) => ({
      dimension: textIn(dimension),
      severity: severity === "hard" ? "hard" : "soft",
      grounding: textIn(grounding),
      note: textIn(note),
    })),
  };
}

function storySyncOf({ runId, artifacts }: RunSnapshot): StorySyncProposal | undefined {
  const sync = recordOf(artifacts["story.sync"]);
  // Each patch is checked by itself, so one malformed patch does not cost the others.
  const patches = validItems(fieldPatchEntrySchema, sync?.patches);
  // Without a valid patch there is nothing to propose, and without a summary nothing to tell the
  // author, so either one missing drops the whole proposal.
  if (patches.length === 0 || !isFilledText(sync?.summary)) return undefined;
  // The fallback uses || because a missing id is read as an empty string, which ?? would keep.
  return { runId: textIn(sync.runId) || runId, chapterId: textIn(sync.chapterId), summary: sync.summary, patches };
}

/**
 * The text was accepted in this very run, and reading it back has failed. A redo that ended before its own text was judged
 * still holds the decision on the former one.
 */
function hasFailedAfterRoute({ status, completedNodes, pendingNodes }: RunSnapshot): boolean {
  const { nodeId: route } = ROUTE_CONTRACT;
  // Both lists are needed. With the route completed and only "world-merge-node" pending the result
  // is true; with the route pending again the decision is an old one, and the result is false.
  return status === "error" && completedNodes.includes(route) && !pendingNodes.includes(route);
}

/** Whether the review holds on to a fault that the lint rules hit as well. */
export function hasConfirmedLintFinding(review: unknown, lintReport: unknown): boolean {
  // Goes through the dimensions and not through the projected findings, since that list stops at
  // eight and a fault further down would go unnoticed.
  return reviewDimensions(review)
    .flatMap(({ findings }) => findings)
    .some(
      (finding) =>
        finding.source === "lint" &&
        (finding.severity === "block" || finding.severity === "warn") &&
        isLintSourceMechanicallyConfirmed(finding, lintReport),
    );
}

/**
 * Called only for a pause that is no escalation. Fields left undefined here are removed when the
 * summary is put together, so no case needs a check of its own.
 */
function checkpointPause(run: RunSnapshot, pausedStage: CheckpointStage | undefined): Partial<ChainRunSummary> {
  const { artifacts } = run;
  const { text } = recordOf(artifacts[DRAFT_KEY]) ?? {};
  // The draft, the brief and a research suspension are given at every stage. The guard's verdict
  // belongs to one stage, and the review summary and lint digest to the last.
  return {
    pausedStage,
    chainId: textIn(artifacts[CHAIN_ID_KEY]) || undefined,
    draftContent: typeof text === "string" ? text : undefined,
    briefContent: artifacts.chapter_brief,
    revisionGuard: pausedStage === "revision-guard" ? recordOf(artifacts[REVISION_GUARD_KEY]) : undefined,
    researchSuspension: researchSuspensionSchema.safeParse(recordOf(artifacts.research_brief)?.suspended).data,
    ...(pausedStage === "final" && {
      reviewSummary: reviewSummaryOf(run),
      lintReport: formatLintReportDigest(artifacts[LINT_REPORT_KEY]),
    }),
  };
}

/**
 * Sums up the loop for the final decision. The reasons start with the route's, followed by the
 * review's summary, and blank ones are dropped. A run that was never revised counts 0 loops.
 * Whether the limit was reached is read from the wording of the errors, for example 'loop cap (3)
 * reached at "route-agent"', so changing that phrase where it is written would make capExhausted
 * false.
 */
function reviewSummaryOf({ artifacts, errors, revisionCount }: RunSnapshot): ChainRunSummary["reviewSummary"] {
  const { verdict, summary } = recordOf(artifacts[REVIEW_KEY]) ?? {};
  const { reason } = recordOf(artifacts[ROUTE_DECISION_KEY]) ?? {};
  return {
    verdict: textIn(verdict),
    reasons: [reason, summary].filter(isFilledText),
    loopCount: revisionCount ?? 0,
    capExhausted: errors.some((line) => line.includes("loop cap")),
  };
}
