import {
  DECON_CANON_DOMAINS,
  DECON_P4_GRANULARITY,
  type DeconJob,
  type DeconListedJob,
  type DeconReviewCheckpoint,
  deconArcsPayloadSchema,
  deconChaptersRead,
} from "@tessary/shared-contracts";
import { craftDimensionsOf } from "./jobs/dimension-choice";
import type { DeconRecords } from "./records/deconstruction-records";

type Records = Pick<
  DeconRecords,
  "listDeconReviews" | "listDoneDeconUnits" | "getDeconPassState" | "listDeconProducts"
>;

/** The job with the review that it waits for, as all pages show it. */
export function withWaitingReview(job: DeconJob, records: Records): DeconListedJob {
  if (job.status !== "paused") return job;
  // All are undecided from the start, so those whose subject is still to come do not count.
  const review = records.listDeconReviews(job.jobId).find(({ status }) => status === "pending");
  if (!review || (review.note === null && !isReached(review.checkpoint, job, records))) return job;
  return { ...job, waitsFor: review.checkpoint };
}

/** Jobs have not always noted that they wait. What they have finished tells it of those that did not. */
function isReached(checkpoint: DeconReviewCheckpoint, { jobId, dimensions }: DeconJob, records: Records): boolean {
  const done = (pass: string) => records.listDoneDeconUnits(jobId, pass);
  if (checkpoint === "dictionary") return done("p1c").length > 0;
  if (checkpoint === "canon") {
    const domains = done("p2");
    return DECON_CANON_DOMAINS.every((domain) => domains.includes(domain));
  }

  const crafts = craftDimensionsOf(dimensions);
  const last = crafts.at(-1);
  if (last === undefined || records.getDeconPassState(jobId, "p5:book_reading", "all")) return false;
  if (!crafts.every((dimension) => done(`p4:${dimension}`).length > 0)) return false;
  // Paused in the middle of the last dimension, the findings are not complete.
  if (DECON_P4_GRANULARITY[last]?.includes("arc")) {
    const [product] = records.listDeconProducts(jobId, { pass: "p3b", unit: "arcs" });
    const lastArc = deconArcsPayloadSchema.safeParse(product?.payload).data?.arcs.at(-1);
    return lastArc === undefined || done(`p4:${last}`).includes(`arc:${lastArc.index}`);
  }
  const chapters = done("p3a").map(Number);
  const read = chapters.filter((chapter) => chapter < deconChaptersRead(last, Number.POSITIVE_INFINITY));
  return done(`p4:${last}`).includes(`ch:${read.reduce((latest, chapter) => Math.max(latest, chapter), -1)}`);
}
