/*
 * Checks the summary, the resume point and the remaining time of passes on small hand-made rows.
 * The rows mix in entries that must not count, so a filter that is dropped shows up as a wrong
 * number.
 */
import type { DeconPassStatus } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { deconPassEtaMs, deconResumeNextChapter, summarizeDeconPassStates } from "./pass-progress";

/**
 * The second sets the time of the row after the epoch: 40 becomes 40,000 ms. Units are turned into
 * strings, as the rows carry them.
 */
const row = (pass: string, unit: string | number, status: DeconPassStatus, second = 0) => ({
  pass,
  unit: String(unit),
  status,
  updatedAt: new Date(second * 1000).toISOString(),
});

it("sums up each pass, without what a failed start has left behind", () => {
  const rows = [
    row("p1b", 0, "done"),
    row("p1b", 1, "running"),
    row("p2", "all", "failed"),
    row("p4:style", "all", "failed"),
  ];
  // The failed "all" row is the single one of p2, so that pass vanishes from the result. For
  // p4:style the same unit is a regular one, and its failure counts.
  expect(summarizeDeconPassStates(rows)).toEqual([
    { pass: "p1b", total: 2, done: 1, running: 1, failed: 0, capped: 0, pending: 0 },
    { pass: "p4:style", total: 1, done: 0, running: 0, failed: 1, capped: 0, pending: 0 },
  ]);
});

it.each<[string, DeconPassStatus[], number | null]>([
  ["after the last chapter that is done", ["done", "done", "done", "running"], 3],
  ["at the first while none is", ["pending", "failed"], 0],
  ["nowhere when all are", ["done", "done"], null],
  ["nowhere before it has begun", [], null],
])("resumes %s", (_, statuses, next) => {
  const chapters = statuses.map((status, chapter) => row("p1b", chapter, status));
  // The finished p1a row and the failed "all" row of p1b must both be ignored. Chapters 0 to 2
  // done therefore give 3, and no chapters at all give null.
  expect(deconResumeNextChapter([row("p1a", "all", "done"), row("p1b", "all", "failed"), ...chapters])).toBe(next);
});

// Times are sorted first: 40, 0, 30, 10 leave gaps of 10, 20 and 10 seconds, whose median of 10
// times 2 units is 20,000 ms. Gaps of 10 and 20 give the middle, 15.
it.each<[string, number[], number, number | null]>([
  ["by the median pace", [40, 0, 30, 10], 2, 20_000],
  ["by the middle of an even number of paces", [0, 10, 30], 1, 15_000],
  ["not by two units", [0, 10], 5, null],
  ["not when nothing is left", [0, 10, 30], 0, null],
  ["not by units taken over at one instant", [5, 5, 5, 5], 3, null],
])("tells the remaining time %s", (_, doneAt, remaining, eta) => {
  // The failed row is neither done nor left to do. The last one is done, but its time cannot be
  // parsed, so it must not lift two usable times to the required three.
  const rows = [
    ...doneAt.map((second, unit) => row("p3a", unit, "done", second)),
    ...Array.from({ length: remaining }, (_, unit) => row("p3a", 100 + unit, unit === 0 ? "running" : "pending")),
    row("p3a", 200, "failed"),
    { ...row("p3a", 201, "done"), updatedAt: "gestern" },
  ];
  expect(deconPassEtaMs(rows, "p3a")).toBe(eta);
});
