import {
  DECON_CANON_DOMAINS,
  type DeconJob,
  type DeconJobStatus,
  type DeconReviewCheckpoint,
} from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { arcsOf } from "../../../../../../tests/support/deconstruction-products";
import { withWaitingReview } from "./waiting-review";

interface Case {
  pending: DeconReviewCheckpoint;
  /** Names a unit by its pass and itself: "p1b 12". */
  done: readonly string[];
  dimensions?: string[];
  status?: DeconJobStatus;
  arcs?: number;
  /**
   * With a note the review counts as reached at once; without one it has to follow from `done`.
   */
  note?: string;
}

function waits({ pending, done, dimensions = [], status = "paused", arcs = 0, note }: Case): boolean {
  const counted = { candidatesTotal: 0, candidatesUsed: 0, arcsMerged: 0, arcsSplit: 0 };
  // The payload goes through the real arcs schema, so it has to be complete. If it were refused,
  // the job would look like one without arcs, and the row with a missing last arc would come out
  // true.
  const audit = { source: "boundary", volumeBoundaries: [], ...counted };
  const payload = { arcs: arcsOf(Array.from({ length: arcs }, (_, at) => [at, at] as const)), audit };
  const records = {
    listDeconReviews: () => [{ checkpoint: pending, status: "pending", note: note ?? null }],
    // The space after the pass belongs to the prefix, so "p1" does not match "p1b 12"; what is
    // left of that entry for "p1b" is "12".
    listDoneDeconUnits: (_jobId: string, pass: string) =>
      done.flatMap((entry) => (entry.startsWith(`${pass} `) ? entry.slice(pass.length + 1) : [])),
    getDeconPassState: (_jobId: string, pass: string, unit: string) => done.includes(`${pass} ${unit}`) || null,
    listDeconProducts: () => [{ payload }],
  } as unknown as Parameters<typeof withWaitingReview>[1];
  const job = { jobId: "job", status, dimensions } as Partial<DeconJob> as DeconJob;
  // False also when `waitsFor` is not set, as for a job that is running.
  return withWaitingReview(job, records).waitsFor === pending;
}

const canon = DECON_CANON_DOMAINS.map((domain) => `p2 ${domain}`);
/**
 * As strings, "9" would be the latest of these chapters. The rows that expect chapter 40 therefore
 * hold only if the chapters are compared as numbers. The row for `huoke` expects chapter 10, so
 * its limit has to lie above 10 and leave out 40.
 */
const labelled = ["p3a 0", "p3a 9", "p3a 10", "p3a 40"];

// The name and the expected answer fill the title of each test. Rows that leave out `arcs` have an
// empty arc list, which is enough for a dimension read by arcs once it has any finished unit.
it.each<[string, boolean, Case]>([
  ["chapters are still being read", false, { pending: "dictionary", done: ["p1a all", "p1b 0"] }],
  ["the entities are merged", true, { pending: "dictionary", done: ["p1a all", "p1b 0", "p1c all"] }],
  ["the job goes on", false, { pending: "dictionary", done: ["p1c all"], status: "running" }],
  ["a domain is missing", false, { pending: "canon", done: canon.slice(1) }],
  ["all domains are there", true, { pending: "canon", done: canon }],
  ["the job said itself that it waits", true, { pending: "canon", done: [], note: "待人工确认" }],
  ["there are no findings to come", false, { pending: "craft", done: labelled, arcs: 2 }],
  [
    "a dimension has not begun",
    false,
    { pending: "craft", dimensions: ["jiegou", "qingxu"], done: ["p4:qingxu arc:1"], arcs: 2 },
  ],
  ["its last arc is missing", false, { pending: "craft", dimensions: ["qingxu"], done: ["p4:qingxu arc:0"], arcs: 2 }],
  [
    "its last arc is read, the style does not count",
    true,
    { pending: "craft", dimensions: ["qingxu", "style"], done: ["p4:qingxu arc:1"], arcs: 2 },
  ],
  ["the book has no arcs", true, { pending: "craft", dimensions: ["qingxu"], done: ["p4:qingxu ch:3"] }],
  [
    "reports have begun",
    false,
    { pending: "craft", dimensions: ["wenbi"], done: [...labelled, "p4:wenbi ch:40", "p5:book_reading all"] },
  ],
  [
    "the last chapter is missing",
    false,
    { pending: "craft", dimensions: ["wenbi"], done: [...labelled, "p4:wenbi ch:10"] },
  ],
  [
    "the last chapter is read",
    true,
    { pending: "craft", dimensions: ["wenbi"], done: [...labelled, "p4:wenbi ch:40"] },
  ],
  [
    "the last of the opening chapters is read",
    true,
    { pending: "craft", dimensions: ["huoke"], done: [...labelled, "p4:huoke ch:10"] },
  ],
])("%s: waits %s", (_when, isWaiting, situation) => {
  expect(waits(situation)).toBe(isWaiting);
});
