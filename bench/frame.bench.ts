/*
 * Checks work that can hold up the interface: counting changed files in a large repository,
 * matching in quick open and sorting the lint panel. The first part starts the application in
 * memory on a temporary home and needs its order: make the project, commit a first node, add one
 * file, then count. The other two use arrays made here and no files.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import type { LintFixPatch, LintFullReport } from "@tessary/shared-contracts";
import { matchesOf } from "../apps/desktop/renderer/shell/command-palette/matches";
import { groupByRule, patchesByChapter, viewOfReport } from "../apps/desktop/renderer/shell/lint-panel/lint-view";
import { startApplicationInMemory } from "../tests/support/application-in-memory";
import { makeSampleProject } from "../tests/support/sample-project";
import { measure, record } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-frame-bench-"));
const { ask, quit } = await startApplicationInMemory(home);
const folder = join(home, "Documents", "Tessary", "长篇");
makeSampleProject({ folder, chapters: 3_000 });
await ask("git:init", folder);
await ask("git:create-node", folder, "初稿");
writeFileSync(join(folder, "chapters", "new.md"), "雨停了。");
// Asked once before the clock runs, so what only a first count has to do stays out of the rounds.
await ask("git:status-count", folder);
const blocked = monitorEventLoopDelay({ resolution: 1 });
blocked.enable();
const longestWaits: number[] = [];
await measure(
  "changed files among 3,000 counted",
  async () => {
    // Forgets the waits of earlier rounds, so that `max` belongs to this count alone. It comes in
    // nanoseconds, hence the division by 1e6 for milliseconds.
    blocked.reset();
    await ask("git:status-count", folder);
    longestWaits.push(blocked.max / 1e6);
  },
  { limitMs: 2_000 },
);
blocked.disable();
/**
 * Takes the third shortest wait, which is the median if there were five, so one odd round decides
 * nothing. With fewer than three it would be 0.
 */
const [, , took = 0] = longestWaits.sort((a, b) => a - b);
record({ name: "longest wait of everybody else meanwhile", took, limitMs: 50 });
quit();
rmSync(home, { recursive: true });

/**
 * Entry 11 is `chapters/第11卷/0011 潮退之前.md`, in which the characters of the query below occur in
 * order but not side by side.
 */
const paths = Array.from(
  { length: 5_000 },
  (_, at) => `chapters/第${at % 40}卷/${String(at).padStart(4, "0")} 潮退之前.md`,
);
await measure("one key in quick open, 5,000 files", () => matchesOf("卷11潮md", paths, (path) => path), {
  limitMs: 10,
  baseline: () => paths.filter((path) => path.toLowerCase().includes("11")),
});

const span = { line: 1, column: 1, endLine: 1, endColumn: 3 };
const findings = Array.from({ length: 50_000 }, (_, at) => ({ ruleId: `rule-${at % 300}`, title: "", level: "low" }));
const report = {
  chapters: [{ chapterId: "c1", issues: findings, densityIssues: findings }],
} as unknown as LintFullReport;
/**
 * Since 3,000 is a multiple of 300, each chapter gets fixes of one rule: c301 has only `rule-1`,
 * 16 or 17 times.
 */
const patches: LintFixPatch[] = findings.map(({ ruleId }, at) => {
  return { chapterId: `c${at % 3_000}`, filePath: "/x.md", ruleId, span, replacements: [""] };
});
await measure(
  "lint panel, 50,000 findings and as many fixes put in order",
  () => [groupByRule(viewOfReport(report).issues), patchesByChapter(patches)],
  { limitMs: 50 },
);
