/*
 * Checks how the units of a pass are counted in a book of 400 chapters, including those not begun.
 * Rows made by `read` go through the filling up, the summary and the estimate, just as in the
 * panel.
 */
import { expect, it } from "vitest";
import { deconPassEtaMs, summarizeDeconPassStates } from "../pass-progress";
import { runningPassAt, withUnitsToCome } from "./running-pass";

const chapterLabels = Object.fromEntries(Array.from({ length: 400 }, (_, index) => [index, `第${index + 1}章`]));
/**
 * The rows lie 15 seconds apart, which sets the pace that the expected times rest on.
 */
const read = (count: number, pass = "p1b") =>
  Array.from({ length: count }, (_, index) => ({
    pass,
    unit: String(index),
    status: "done" as const,
    updatedAt: new Date(index * 15_000).toISOString(),
  }));

it("counts the chapters to come, and follows the job between two readings", () => {
  const states = withUnitsToCome(read(30), "p1b", chapterLabels);
  const [summary] = summarizeDeconPassStates(states);
  if (!summary) throw new Error("The running pass is missing");
  const etaMs = deconPassEtaMs(states, "p1b");
  expect(runningPassAt(summary, etaMs, "30")).toEqual({ done: 30, total: 400, leftMs: 370 * 15_000 });
  // Of the 370 chapters left at the last reading 185 remain, so half of the estimate is left.
  expect(runningPassAt(summary, etaMs, "215")).toEqual({ done: 215, total: 400, leftMs: 185 * 15_000 });
  // After a pause the job passes what it has read before.
  expect(runningPassAt(summary, etaMs, "3")).toMatchObject({ done: 30 });
});

it.each([
  ["p3a", 400],
  ["p5:chapter_review", 400],
  ["p4:qingxu", 400],
  ["p4:huoke", 12],
  ["p4:fubi", undefined],
  ["p2", 6],
])("knows how much %s has to do", (pass, total) => {
  // The rows read are all of "p1b", so the total of any other pass comes from the filling up
  // alone.
  const summaries = summarizeDeconPassStates(withUnitsToCome(read(400), pass, chapterLabels));
  expect(summaries.find((summary) => summary.pass === pass)?.total).toBe(total);
});

it("still counts the chapters of a pass that was interrupted, and of none before", () => {
  // First in the list but updated last, so this pass is filled up to 400 and "p1b" stays at 399.
  const later = [{ pass: "p4:qingxu", unit: "ch:0", status: "done", updatedAt: "2031-01-01T00:00:00.000Z" } as const];
  const summaries = summarizeDeconPassStates(withUnitsToCome([...later, ...read(399)], null, chapterLabels));
  expect(summaries.map(({ total }) => total)).toEqual([400, 399]);
});
