import { expect, it } from "vitest";
import { deconPassEtaMs, summarizeDeconPassStates } from "../pass-progress";
import { runningPassAt, withChaptersToCome } from "./running-pass";

const chapterLabels = Object.fromEntries(Array.from({ length: 400 }, (_, index) => [index, `第${index + 1}章`]));
const read = (count: number, pass = "p1b") =>
  Array.from({ length: count }, (_, index) => ({
    pass,
    unit: String(index),
    status: "done" as const,
    updatedAt: new Date(index * 15_000).toISOString(),
  }));

it("counts the chapters to come, and follows the job between two readings", () => {
  const states = withChaptersToCome(read(30), "p1b", chapterLabels);
  const [summary] = summarizeDeconPassStates(states);
  if (!summary) throw new Error("The running pass is missing");
  const etaMs = deconPassEtaMs(states, "p1b");
  expect(runningPassAt(summary, etaMs, "30")).toEqual({ done: 30, total: 400, leftMs: 370 * 15_000 });
  expect(runningPassAt(summary, etaMs, "215")).toEqual({ done: 215, total: 400, leftMs: 185 * 15_000 });
  // After a pause the job passes what it has read before.
  expect(runningPassAt(summary, etaMs, "3")).toMatchObject({ done: 30 });
});

it("adds nothing to passes that have not begun, or that do not read chapter by chapter", () => {
  const states = read(400);
  expect(withChaptersToCome(states, "p4:qingxu", chapterLabels)).toBe(states);
  expect(summarizeDeconPassStates(withChaptersToCome(states, "p3a", chapterLabels))).toMatchObject([
    { pass: "p1b", done: 400, total: 400 },
    { pass: "p3a", done: 0, total: 400 },
  ]);
});
