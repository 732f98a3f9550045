/*
 * Saves continuation records to a temporary project and reads them back, by list and by id. The
 * tests pin down what the stored list promises: a limit of twenty, the newest first, one entry for
 * each id, and a fresh start when the file's content is unusable.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ContinuationRecord } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { loadContinuationById, loadContinuations, persistContinuation } from "./continuation-files";
import { sessionFiles } from "./session-files";

let projectPath: string;
beforeEach(() => {
  projectPath = mkdtempSync(join(tmpdir(), "continuations-"));
});
afterEach(() => rmSync(projectPath, { recursive: true }));

const record = (continuationId: string, createdAt = 0): ContinuationRecord => ({
  continuationId,
  sessionId: "s",
  createdAt,
  snapshot: {
    sessionId: "s",
    compacted: { sessionId: "s", summary: "", tail: [] },
    workflowState: { checkpoints: [] },
  },
});
const stored = () => loadContinuations(projectPath, "s").map(({ continuationId }) => continuationId);

it("keeps the last twenty continuations, the newest first and each once", () => {
  expect(stored()).toEqual([]);
  // All of these carry the same `createdAt`, so it is the order of the calls that makes `c1` the
  // one to go.
  for (let count = 1; count <= 21; count++) persistContinuation(projectPath, record(`c${count}`));
  expect(stored()).toHaveLength(20);
  expect(stored()).not.toContain("c1");

  // Saving a known id again replaces its entry and moves it to the front, so the count stays at
  // twenty and nothing else is pushed out.
  persistContinuation(projectPath, record("c5", 9));
  expect(stored().slice(0, 2)).toEqual(["c5", "c21"]);
  expect(stored()).toHaveLength(20);
  expect(loadContinuationById(projectPath, "s", "c5")).toEqual(record("c5", 9));
  expect(loadContinuationById(projectPath, "s", "c1")).toBeUndefined();
});

it.each(["[{", "{}"])("starts anew from a file that holds %s", (text) => {
  // Saving once first creates the file that the next line overwrites. One text is broken JSON, the
  // other valid JSON but not a list.
  persistContinuation(projectPath, record("lost"));
  writeFileSync(sessionFiles(projectPath, "s").continuations, text);
  expect(stored()).toEqual([]);
  persistContinuation(projectPath, record("new"));
  expect(stored()).toEqual(["new"]);
});
