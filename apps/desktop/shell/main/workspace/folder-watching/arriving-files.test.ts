/*
 * Checks, on a real file in a temporary folder, when a text that became shorter is taken for half
 * written and when for finished. The two extreme rest times, zero and infinity, stand in for
 * waiting, so the outcome does not hang on the clock.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createArrivingFiles } from "./arriving-files";

const WHOLE = "灯亮了。\n雨停了。\n";
const HALF = "灯亮了。\n";

let home: string;
let chapter: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "arriving-files-"));
  chapter = join(home, "001.md");
  writeFileSync(chapter, WHOLE);
});
afterEach(() => rmSync(home, { recursive: true }));

it("reads a text once all of it has arrived", async () => {
  const { readWhole } = createArrivingFiles(Number.POSITIVE_INFINITY);
  expect(String(await readWhole(chapter))).toBe(WHOLE);
  writeFileSync(chapter, HALF);
  // Runs up to its first pause before the next line writes, so it has met the 13 bytes of HALF
  // where 26 were known. The next look finds 47 bytes, no shorter than before, and reads them.
  const reading = readWhole(chapter);
  writeFileSync(chapter, `${HALF}雨更大了，她没有回头。\n`);
  expect(String(await reading)).toBe(`${HALF}雨更大了，她没有回头。\n`);
});

it("takes a shorter text for whole when its writer has rested, or is this application", async () => {
  const rested = createArrivingFiles(0);
  const waiting = createArrivingFiles(Number.POSITIVE_INFINITY);
  // Both must read the file whole once: without a former size nothing counts as shorter.
  await Promise.all([rested.readWhole(chapter), waiting.readWhole(chapter)]);
  writeFileSync(chapter, HALF);
  expect(String(await rested.readWhole(chapter))).toBe(HALF);
  expect(waiting.isArriving(chapter, statSync(chapter))).toBe(true);

  // The same 13 bytes, but written through the application's own function: they are noted as
  // whole, and the state on disk then equals the noted one.
  atomicWriteFileSync(chapter, HALF);
  expect(waiting.isArriving(chapter, statSync(chapter))).toBe(false);
});
