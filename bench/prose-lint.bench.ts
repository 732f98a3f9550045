import { join } from "node:path";
import { createEngine } from "../packages/desktop-agent/src/prose-lint/engine";
import { defaultLintConfig } from "../packages/desktop-agent/src/prose-lint/rules/lint-configuration";
import { loadRules } from "../packages/desktop-agent/src/prose-lint/rules/load-rulesets";
import { setRulesetsRoot } from "../packages/desktop-agent/src/prose-lint/rules/ruleset-files";
import { writeChapters } from "../tests/support/sample-project/chapter-prose";
import { planStory } from "../tests/support/sample-project/story-plan";
import { measure, record } from "./measure";

setRulesetsRoot(join(process.cwd(), "rulesets"));

const chapters = Array.from(writeChapters(planStory({ chapters: 3_000 }), 1_700), ({ body }) => body);
const novel = chapters.join("\n\n");
const engine = createEngine(await loadRules(defaultLintConfig()));
const scan = (text: string) => engine.scanText(text, { chapterId: "c" });
/** One plain pattern instead of hundreds. */
const search = (text: string) => text.match(/[^。！？]+[。！？]/g);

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

const line = novel.replace(/\s+/g, "").slice(0, 900_000);
await measure("lint of one line of 900,000 characters", () => scan(line), {
  limitMs: 2_000,
  rounds: 3,
  baseline: () => search(line),
});

const tampered = chapters.map((chapter) => chapter.replaceAll("，", "，\u200B"));
await measure(
  "mechanical fixes of 3,000 chapters",
  () => {
    for (const text of tampered) engine.projectAutoFixes({ text, chapterId: "c", filePath: "c.md" });
  },
  { limitMs: 5_000, rounds: 3, baseline: () => tampered.forEach(search) },
);
