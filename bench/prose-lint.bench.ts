/*
 * Times the linting and mechanical fixing of prose, first on the engine alone and then on the
 * functions of the main process. The engine gets ordinary chapters, one very long chapter, one
 * unbroken line and chapters with planted invisible characters. After that a project folder is
 * written to disk, scanned and fixed, and the longest hold-up of the event loop is recorded beside
 * the total time. The fixes take their patches from the reply of the scan, so the scan has to run
 * first.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { applyFixes } from "../apps/desktop/shell/main/agents/prose-lint/apply-fixes";
import { scanManuscript } from "../apps/desktop/shell/main/agents/prose-lint/scan-manuscript";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { createEmptyProjectDocument } from "../apps/desktop/shell/main/workspace/project-document/new-document";
import { createEngine } from "../packages/desktop-agent/src/prose-lint/engine";
import { defaultLintConfig } from "../packages/desktop-agent/src/prose-lint/rules/lint-configuration";
import { loadRules } from "../packages/desktop-agent/src/prose-lint/rules/load-rulesets";
import { setRulesetsRoot } from "../packages/desktop-agent/src/prose-lint/rules/ruleset-files";
import { logger } from "../packages/desktop-agent/src/runs/logger";
import { EncodedReply } from "../packages/desktop-host/src/messages/encoded-reply";
import { createRecordedLog } from "../tests/support/recorded-log";
import { writeChapters } from "../tests/support/sample-project/chapter-prose";
import { planStory } from "../tests/support/sample-project/story-plan";
import { measure, record } from "./measure";

// Has to come before `loadRules`. The path starts from the working directory, so the bench must be
// started in the folder that holds `rulesets`.
setRulesetsRoot(join(process.cwd(), "rulesets"));

const chapters = Array.from(writeChapters(planStory({ chapters: 3_000 }), 1_700), ({ body }) => body);
const novel = chapters.join("\n\n");
const engine = createEngine(await loadRules(defaultLintConfig()));
const scan = (text: string) => engine.scanText(text, { chapterId: "c" });
/** One plain pattern instead of hundreds. */
const search = (text: string) => text.match(/[^。！？]+[。！？]/g);

/**
 * Gathers the time of each single chapter over all rounds, so the maximum recorded below is the
 * worst of any round and not an average.
 */
const blocked: number[] = [];
await measure(
  "lint of 3,000 chapters",
  () => {
    for (const chapter of chapters) {
      const start = performance.now();
      scan(chapter);
      blocked.push(performance.now() - start);
    }
  },
  { limitMs: 10_000, rounds: 3, baseline: () => chapters.forEach(search) },
);
record({ name: "the slowest of them, while nothing else runs", took: Math.max(...blocked), limitMs: 50 });

const longChapter = novel.slice(0, 200_000);
await measure("lint of a chapter of 200,000 characters", () => scan(longChapter), {
  limitMs: 300,
  baseline: () => search(longChapter),
});

/**
 * Without any white space the novel has no line break left, so the engine gets the whole text as a
 * single line.
 */
const line = novel.replace(/\s+/g, "").slice(0, 900_000);
await measure("lint of one line of 900,000 characters", () => scan(line), {
  limitMs: 2_000,
  rounds: 3,
  baseline: () => search(line),
});

/**
 * Puts a zero-width space after each full-width comma: nothing a reader would see, but spread
 * through the whole text.
 */
const tampered = chapters.map((chapter) => chapter.replaceAll("，", "，\u200B"));
await measure(
  "mechanical fixes of 3,000 chapters",
  () => {
    for (const text of tampered) engine.projectAutoFixes({ text, chapterId: "c", filePath: "c.md" });
  },
  { limitMs: 5_000, rounds: 3, baseline: () => tampered.forEach(search) },
);

const projectPath = mkdtempSync(join(tmpdir(), "tessary-lint-bench-"));
mkdirSync(join(projectPath, "chapters"));
/** With twenty findings each, the report has tens of megabytes. */
const faults = "他不是害怕，而是愤怒。没有告别，没有眼泪，只有一扇关上的门。\u200B\n\n".repeat(10);
/**
 * Each chapter file starts with the ten repeated faults, followed by its own prose. The entry
 * returned here refers to the file by a path relative to the project folder.
 */
const manuscript = chapters.map((body, at) => {
  const content_file = `chapters/${at}.md`;
  writeFileSync(join(projectPath, content_file), faults + body);
  return { id: `${at}`, title: `${at}`, sort_order: at, sections: [{ id: `${at}`, sort_order: 0, content_file }] };
});
/**
 * The project document exists only in memory, while the texts of its chapters are on disk.
 * `loadProject` below returns it for any folder.
 */
const document = { ...createEmptyProjectDocument("长夜"), novel: { chapters: manuscript } };
const needs = {
  projectDocuments: { readAhead: async () => undefined, loadProject: () => document },
  allowedPaths: { assertSafePath: () => undefined },
  textThreads: createTextThreads(join(import.meta.dirname, "text-thread.mjs")),
  log: createRecordedLog().log,
};
logger.level = "silent";
const whilePausesAreCounted = async <Reply>(name: string, work: () => Promise<Reply>): Promise<Reply> => {
  // Samples the event loop about each millisecond while the work runs. The histogram counts in
  // nanoseconds, hence the division by 1e6 below: a maximum of 42,000,000 becomes 42 ms.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const start = performance.now();
  const reply = await work();
  const took = performance.now() - start;
  delay.disable();
  record({ name, took });
  record({ name: "longest pause of the main process meanwhile", took: delay.max / 1e6, limitMs: 50 });
  return reply;
};
// Not recorded: what the first call has to set up stays out of the times below. The folder has
// none of the chapter files that the document names.
await scanManuscript(needs, { projectPath: "/nowhere" });
const scanned = await whilePausesAreCounted("a manuscript of 3,000 chapters with its report", () =>
  scanManuscript(needs, { projectPath }),
);
/**
 * The patches are read only from an encoded reply; with any other kind they stay undefined and are
 * passed on like that.
 */
const { fixPatches: patches } = (scanned instanceof EncodedReply ? scanned.decode() : {}) as { fixPatches?: unknown };
await whilePausesAreCounted("fixes in all of them", () => applyFixes(needs, { projectPath, patches }));
rmSync(projectPath, { recursive: true });
