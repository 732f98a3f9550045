/*
 * Times searching and word counting in a project of 3,000 chapters that also holds 100 MB of other
 * files. Searches run through text threads and are compared with a command-line search of the same
 * folder; word counts are compared with just reading the chapters. One search is watched for how
 * long it blocks the event loop.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { createTextThreads } from "../apps/desktop/shell/main/ground/text-thread/text-threads";
import { searchProjectFiles } from "../apps/desktop/shell/main/workspace/project-files/file-search";
import { createKnownTexts } from "../apps/desktop/shell/main/workspace/project-files/text-facts";
import { countWords } from "../apps/desktop/shell/main/workspace/project-files/word-count";
import { textThreadsInPlace } from "../tests/support/text-threads-in-place";
import { measure, record } from "./measure";

const CHAPTERS = 3_000;
const project = mkdtempSync(join(tmpdir(), "tessary-files-bench-"));
const chapters = join(project, "chapters");
const paragraph = "她推开门，雨声忽然近了，灶台边的灯却还亮着。“你怎么才回来？”林晚把碗放下，语气里听不出喜怒。\n\n";
mkdirSync(chapters);
for (let chapter = 0; chapter < CHAPTERS; chapter++) {
  writeFileSync(join(chapters, `${chapter}.md`), `# 第${chapter}章\n\n${paragraph.repeat(80)}`);
}
mkdirSync(join(project, "inbox"));
// Zero-filled files of 5 MB each, so that the folder a search walks holds far more than its
// chapters.
for (let book = 0; book < 20; book++) {
  writeFileSync(join(project, "inbox", `${book}.epub`), Buffer.alloc(5_000_000));
}

const readEverything = () => {
  for (const name of readdirSync(chapters)) readFileSync(join(chapters, name));
};

const textThreads = createTextThreads(join(import.meta.dirname, "text-thread.mjs"));
const search = (query: string) => searchProjectFiles(textThreads, { projectDir: project, query });
/** What an author could search with instead. */
const searchOutside = (query: string) => () => {
  // `spawnSync` reports a program it cannot start in `error` and does not throw, so grep steps in
  // where ripgrep is not installed. Finding nothing only sets the exit status, so a fruitless
  // search does not run both.
  if (spawnSync("rg", ["-n", query, project]).error) spawnSync("grep", ["-rnE", query, project]);
};
// Untimed, so that what only the first search costs stays out of the figures.
await search("雨");
await measure("search of 3,000 chapters for a phrase that is nowhere", () => search("祠堂后院"), {
  limitMs: 150,
  baseline: searchOutside("祠堂后院"),
});
await measure("the same for an expression", () => search("林晚.{2,8}祠堂后院$"), {
  limitMs: 300,
  baseline: searchOutside("林晚.{2,8}祠堂后院$"),
});
/**
 * Switched on around this one search only, so that neither the setup nor the searches before it
 * count.
 */
const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();
await search("Ferryman");
delay.disable();
// The histogram counts nanoseconds: a maximum of 12,000,000 is recorded as 12 ms.
record({ name: "longest pause of the main process meanwhile", took: delay.max / 1e6, limitMs: 50 });

// Every round creates its own known texts, so each is a first count. Sharing them would turn the
// later rounds into second counts.
await measure("first word count of 3,000 chapters", () => countWords(createKnownTexts(textThreadsInPlace()), project), {
  baseline: readEverything,
});
/**
 * Filled by one untimed count and then shared by all rounds, which makes each measured count a
 * repeat.
 */
const texts = createKnownTexts(textThreadsInPlace());
await countWords(texts, project);
await measure("second word count", () => countWords(texts, project), { baseline: readEverything });

rmSync(project, { recursive: true });
