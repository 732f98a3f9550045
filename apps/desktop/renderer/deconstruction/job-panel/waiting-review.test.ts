/*
 * Checks when a paused job counts as waiting for a review. Each case lists the finished units,
 * from which a small job detail is built, and tells whether the pending checkpoint has been
 * reached. The cases go from the dictionary through the canon to the craft findings, where the
 * last unit of the last dimension decides.
 */
import {
  DECON_CANON_DOMAINS,
  type DeconJobDetail,
  type DeconJobStatus,
  type DeconReviewCheckpoint,
} from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { deconWaitingReview } from "./waiting-review";

interface Case {
  pending: DeconReviewCheckpoint;
  done: readonly string[];
  dimensions?: string[];
  /**
   * Paused unless a case says otherwise, since a job in another status waits for nothing.
   */
  status?: DeconJobStatus;
  /**
   * Left out means that the arcs are not known yet; null means that there are none.
   */
  lastArc?: number | null;
  hasGateNote?: boolean;
}

/** `done` names a unit by its pass and itself: "p1b 12". */
function waitsFor({ pending, done, dimensions = [], status = "paused", lastArc, hasGateNote = false }: Case) {
  // Holds only the fields that the rule reads, hence the cast through `unknown`.
  const detail = {
    job: { status, dimensions },
    passStates: done.map((entry) => {
      const [pass, unit] = entry.split(" ");
      return { pass, unit, status: "done" };
    }),
    reviews: [{ checkpoint: pending, status: "pending" }],
  } as unknown as DeconJobDetail;
  // Without a waiting review the left side is undefined, which equals no checkpoint.
  return deconWaitingReview(detail, { lastArc, hasGateNote })?.checkpoint === pending;
}

/**
 * One finished unit for each domain, so `slice(1)` leaves exactly one missing.
 */
const canon = DECON_CANON_DOMAINS.map((domain) => `p2 ${domain}`);
/**
 * Chapter 40 ends a dimension that reads the whole book, 10 one that reads only the opening. With
 * 9 beside 10, comparing them as text would pick the wrong last chapter.
 */
const labelled = ["p3a 0", "p3a 9", "p3a 10", "p3a 40"];

it.each<[string, boolean, Case]>([
  ["chapters are still being read", false, { pending: "dictionary", done: ["p1a all", "p1b 0"] }],
  ["the entities are merged", true, { pending: "dictionary", done: ["p1a all", "p1b 0", "p1c all"] }],
  ["the job goes on", false, { pending: "dictionary", done: ["p1c all"], status: "running" }],
  ["a domain is missing", false, { pending: "canon", done: canon.slice(1) }],
  ["all domains are there", true, { pending: "canon", done: canon }],
  ["the job said itself that it waits", true, { pending: "canon", done: [], hasGateNote: true }],
  ["there are no findings to come", false, { pending: "craft", done: labelled, lastArc: 1 }],
  [
    "a dimension has not begun",
    false,
    { pending: "craft", dimensions: ["jiegou", "qingxu"], done: ["p4:qingxu arc:1"], lastArc: 1 },
  ],
  [
    "its last arc is missing",
    false,
    { pending: "craft", dimensions: ["qingxu"], done: ["p4:qingxu arc:0"], lastArc: 1 },
  ],
  [
    "its last arc is read, the style does not count",
    true,
    { pending: "craft", dimensions: ["qingxu", "style"], done: ["p4:qingxu arc:1"], lastArc: 1 },
  ],
  ["arcs are not known yet", false, { pending: "craft", dimensions: ["qingxu"], done: ["p4:qingxu arc:1"] }],
  ["the book has no arcs", true, { pending: "craft", dimensions: ["qingxu"], done: ["p4:qingxu ch:3"], lastArc: null }],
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
])("%s: waits %s", (_when, waits, situation) => {
  expect(waitsFor(situation)).toBe(waits);
});
