/*
 * Times how long taking in a large text holds up the event loop: an unchanged novel, a changed one
 * and a subtitle file of 970,000 cues. One ingestion, built with a network that always rejects,
 * works on files in a temporary folder that is removed at the end. The order matters: the first,
 * untimed take-in is what turns the measured rounds into repeats of a known file.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { createDocumentReading } from "../apps/desktop/shell/main/library/document-reading/parse-document";
import { createMaterialIngestion } from "../apps/desktop/shell/main/library/materials/ingestion/ingest-material";
import { createRecordedLog } from "../tests/support/recorded-log";
import { sampleNovel } from "../tests/support/sample-project";
import { longestStep, measure, record } from "./measure";

const project = mkdtempSync(join(tmpdir(), "bench-materials-"));
const lane = { scope: "project", projectId: "bench", materialsRoot: join(project, "materials") } as const;
mkdirSync(lane.materialsRoot);
const novel = sampleNovel({ seed: 7, chapters: 3_000, charactersPerChapter: 1_700 });
const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const { log } = createRecordedLog();
const reading = createDocumentReading({
  parserSettings: { readDocParserConfig: () => ({}) },
  netFetch: () => Promise.reject(new Error("No network here")),
  textThreads,
  log,
});
const { ingestMaterial } = createMaterialIngestion({
  ...reading,
  textThreads,
  toolEvents: { notifyUI: () => undefined },
  log,
});

let version = 0;
/**
 * A refused file becomes an exception, so that a take-in that gave up early cannot pass for a fast
 * one.
 */
async function takeIn(file = "novel.txt"): Promise<void> {
  const result = await ingestMaterial(lane, file);
  if (!result.ok) throw new Error(result.error);
}
/**
 * The counter on the last line makes each write differ from all before it, while the size stays
 * nearly the same.
 */
function changeNovel(): void {
  version++;
  writeFileSync(join(lane.materialsRoot, "novel.txt"), `${novel}\n${version}`);
}

changeNovel();
await takeIn();
await measure("take in a novel of 3,000 chapters that has not changed", () => takeIn(), { rounds: 3 });
record({ name: "… its longest step", took: await longestStep(() => takeIn()), limitMs: 50 });
changeNovel();
record({ name: "longest step with a novel that has changed", took: await longestStep(() => takeIn()), limitMs: 50 });

// 49 MB, near the most that is taken in.
const timeOf = (second: number) => new Date(second * 1000).toISOString().slice(11, 19);
/**
 * Cue 0 runs from 00:00:00 to 00:00:01 and cue 1 from 00:00:03 to 00:00:04, so two silent seconds
 * follow each line. `timeOf` yields a time of day, so the cue at index 28,800 starts at 00:00:00
 * again.
 */
const cueOf = (_: unknown, at: number) => `${at + 1}\n${timeOf(at * 3)},000 --> ${timeOf(at * 3 + 1)},000\n雨下着。\n`;
writeFileSync(join(lane.materialsRoot, "film.srt"), Array.from({ length: 970_000 }, cueOf).join("\n"));
record({
  name: "longest step with subtitles that pause after each line",
  took: await longestStep(() => takeIn("film.srt")),
  limitMs: 50,
});

rmSync(project, { recursive: true });
