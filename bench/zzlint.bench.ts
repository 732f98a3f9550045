/*
 * Times the prose lint over 1,000 generated chapters, and takes the scan apart to show where its
 * time goes. The chapters are written to a temporary project, scanned as a whole and the report
 * persisted. After that the same texts go straight to the lint job on the text threads, first from
 * memory, then with file reading and with keeping the results switched on and off. Whole scans at
 * the end can be compared with the first ones.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { scanManuscript } from "../apps/desktop/shell/main/agents/prose-lint/scan-manuscript";
import { enumerateChapterFiles } from "../apps/desktop/shell/main/agents/prose-lint/chapter-files";
import { persistFullReport } from "../apps/desktop/shell/main/agents/prose-lint/full-report";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { createEmptyProjectDocument } from "../apps/desktop/shell/main/workspace/project-document/new-document";
import { setRulesetsRoot } from "../packages/desktop-agent/src/prose-lint/rules/ruleset-files";
import { createRecordedLog } from "../tests/support/recorded-log";
import { writeChapters } from "../tests/support/sample-project/chapter-prose";
import { planStory } from "../tests/support/sample-project/story-plan";
// The path hangs on the working directory, so the bench has to be started from the folder that
// holds rulesets.
setRulesetsRoot(join(process.cwd(), "rulesets"));
const chapters = Array.from(writeChapters(planStory({ chapters: 1_000 }), 1_700), ({ body }) => body);
const projectPath = mkdtempSync(join(tmpdir(), "tessary-lint-bench-"));
mkdirSync(join(projectPath, "chapters"));
/**
 * Put before each chapter, so that every text has passages for the rules to look at, ten copies of
 * them with a zero-width space each.
 */
const faults = "他不是害怕，而是愤怒。没有告别，没有眼泪，只有一扇关上的门。\u200B\n\n".repeat(10);
const manuscript = chapters.map((body, at) => {
  const content_file = `chapters/${at}.md`;
  writeFileSync(join(projectPath, content_file), faults + body);
  return { id: `${at}`, title: `${at}`, sort_order: at, sections: [{ id: `${at}`, sort_order: 0, content_file }] };
});
const document = { ...createEmptyProjectDocument("长夜"), novel: { chapters: manuscript } };
const { log } = createRecordedLog();
/**
 * The document comes from memory and the path check accepts everything, so neither adds to the
 * timings. The text threads are real and load text-thread.mjs from beside this module.
 */
const needs = {
  projectDocuments: { readAhead: async () => undefined, loadProject: () => document },
  allowedPaths: { assertSafePath: () => undefined },
  textThreads: createTextThreads(join(import.meta.dirname, "text-thread.mjs")),
  log,
};
let t = performance.now();
await enumerateChapterFiles(projectPath, document, log); console.log("enumerate", performance.now() - t);
for (let i = 0; i < 2; i++) {
t = performance.now();
// cpuUsage counts microseconds for the whole process, worker threads included. The sum divided by
// 1,000 is in milliseconds and can exceed the elapsed time when threads work side by side.
const u0 = process.cpuUsage(); const r = await scanManuscript(needs, { projectPath }); const c0 = process.cpuUsage(u0); console.log("scan", performance.now() - t, (c0.user + c0.system) / 1000);
t = performance.now();
if (r.ok) await persistFullReport(projectPath, r.report); console.log("persist", performance.now() - t);
}

import { readRegularFile, decodeFileToUtf8 } from "@tessary/desktop-agent";
import { lintChapterJob } from "../apps/desktop/shell/main/agents/prose-lint/lint-jobs";
{
  const rulesetsRoot = join(process.cwd(), "rulesets");
  for (let i = 0; i < 3; i++) {
    const texts = chapters.map((c) => faults + c);
    const queue = [...texts]; let t = performance.now(); const u = process.cpuUsage();
    // Two loops drain one queue, so at most two jobs are under way. Taking a text is synchronous,
    // so none is linted twice. An empty text would end a loop early, but each one starts with the
    // passages above.
    await Promise.all([1, 2].map(async () => { for (let text = queue.pop(); text; text = queue.pop()) await needs.textThreads.run(lintChapterJob, { rulesetsRoot, text, chapterId: "c", filePath: "c" }); }));
    const c = process.cpuUsage(u);
    console.log("pure", performance.now() - t, (c.user + c.system) / 1000);
  }
}
{
  const rulesetsRoot = join(process.cwd(), "rulesets");
  // Plain reading comes first and last, which shows whether the process itself got faster or
  // slower in between.
  for (const mode of ["read", "read+keep", "keep", "read"]) {
    const kept: unknown[] = [];
    const queue = chapters.map((c, at) => at); let t = performance.now(); const u = process.cpuUsage();
    // Index 0 is a real chapter, so the loop stops at undefined and not at any falsy value.
    await Promise.all([1, 2].map(async () => { for (let at = queue.pop(); at !== undefined; at = queue.pop()) {
      const filePath = join(projectPath, `chapters/${at}.md`);
      const text = mode.includes("read") ? decodeFileToUtf8(await readRegularFile(filePath)) : faults + chapters[at];
      const r = await needs.textThreads.run(lintChapterJob, { rulesetsRoot, text, chapterId: "c", filePath });
      if (mode.includes("keep")) kept.push(r); } }));
    const c = process.cpuUsage(u);
    console.log(mode, performance.now() - t, (c.user + c.system) / 1000);
  }
}
for (let i = 0; i < 3; i++) { const t = performance.now(); const u = process.cpuUsage(); await scanManuscript(needs, { projectPath }); const c = process.cpuUsage(u); console.log("scan again", performance.now() - t, (c.user + c.system) / 1000);
}
