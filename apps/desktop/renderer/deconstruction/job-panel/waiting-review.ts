import {
  DECON_CANON_DOMAINS,
  DECON_CRAFT_DIMENSION_IDS,
  DECON_P4_GRANULARITY,
  type DeconJobDetail,
  type DeconReviewCheckpoint,
  type DeconReviewRow,
  deconChaptersRead,
} from "@tessary/shared-contracts";
import { deconPendingReview } from "../job-rules";

type JobSoFar = Pick<DeconJobDetail, "job" | "reviews" | "passStates">;

interface WhatElseIsKnown {
  /** Null when the book has no arcs; undefined while that is not known yet. */
  lastArc: number | null | undefined;
  /** The job has said itself that it waits. */
  hasGateNote: boolean;
}

/** The review that a job waits for. All are undecided from the start, so those whose subject is still to come do not count. */
export function deconWaitingReview(detail: JobSoFar, { lastArc, hasGateNote }: WhatElseIsKnown): DeconReviewRow | null {
  const review = deconPendingReview(detail.reviews);
  if (detail.job.status !== "paused" || !review) return null;
  return hasGateNote || isReached(review.checkpoint, detail, lastArc) ? review : null;
}

function isReached(checkpoint: DeconReviewCheckpoint, { job, passStates }: JobSoFar, lastArc?: number | null): boolean {
  const done = passStates.filter(({ status }) => status === "done");
  if (checkpoint === "dictionary") return done.some(({ pass }) => pass === "p1c");
  if (checkpoint === "canon") {
    const domains = new Set(done.filter(({ pass }) => pass === "p2").map(({ unit }) => unit));
    return DECON_CANON_DOMAINS.every((domain) => domains.has(domain));
  }

  const craft: readonly string[] = DECON_CRAFT_DIMENSION_IDS;
  const dimensions = job.dimensions.filter((id) => craft.includes(id));
  const last = dimensions.at(-1);
  if (last === undefined || passStates.some(({ pass }) => pass.startsWith("p5:"))) return false;
  const begun = new Set(done.map(({ pass }) => pass));
  if (!dimensions.every((id) => begun.has(`p4:${id}`))) return false;

  // Paused in the middle of the last dimension, the findings are not complete.
  const readsArcs = DECON_P4_GRANULARITY[last]?.includes("arc");
  if (readsArcs && lastArc === undefined) return false;
  const end = readsArcs ? lastArc !== null && `arc:${lastArc}` : `ch:${lastLabelledChapter(done, last)}`;
  return end === false || done.some(({ pass, unit }) => pass === `p4:${last}` && unit === end);
}

/** Of those that a dimension reads. */
function lastLabelledChapter(done: JobSoFar["passStates"], dimension: string): number {
  const limit = deconChaptersRead(dimension, Number.POSITIVE_INFINITY);
  return done.reduce((last, { pass, unit }) => {
    const chapter = pass === "p3a" ? Number(unit) : -1;
    return chapter < limit ? Math.max(last, chapter) : last;
  }, -1);
}
