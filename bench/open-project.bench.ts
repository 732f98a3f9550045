/*
 * Times the wait for a novel's name and for its whole document after a start, then the processor
 * time that a saved chapter costs while the project is watched. A first application registers the
 * project and quits, so that the timed starts find it registered. The last application started for
 * the timings stays open and serves the watching and saving.
 */
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { load } from "js-yaml";
import { startApplicationInMemory } from "../tests/support/application-in-memory";
import { makeSampleProject } from "../tests/support/sample-project";
import { measure, record } from "./measure";

// What an author waits for who opens a long novel, and what each of its saves costs from then on.
const home = realpathSync(mkdtempSync(join(tmpdir(), "tessary-open-bench-")));
const folder = join(home, "Documents", "Tessary", "长夜");
const documentFile = join(folder, "project.yaml");
const registration = { name: "长夜", type: "novel", localFingerprint: folder } as const;
makeSampleProject({ folder, chapters: 3_000, charactersPerChapter: 1_700 });
const start = () => startApplicationInMemory(home, { textThreadProgram: join(import.meta.dirname, "text-thread.mjs") });

const first = await start();
const { projectId } = await first.ask("project:ensure-registration", registration);
await first.ask("project:save-meta", folder, { name: "长夜", projectId });
first.quit();

/**
 * These are reassigned at every start. The callbacks below read `ask` and `platform` only when
 * they run, and so reach the newest application; passing `ask` itself would keep calling one that
 * has quit.
 */
let { ask, platform, quit } = await start();
/**
 * Each round quits the running application and starts another, so nothing it held in memory helps
 * the next round. Starting and the half-second pause come before the clock. Of 900, 400 and 500 ms
 * the sorted middle is 500.
 */
const asMedian = async (work: () => Promise<unknown>) => {
  const times: number[] = [];
  for (let round = 0; round < 3; round++) {
    quit();
    ({ ask, platform, quit } = await start());
    // The author looks at the projects for a moment.
    platform.windowReports("loaded");
    await pause(500);
    const begin = performance.now();
    await work();
    times.push(performance.now() - begin);
  }
  return times.sort((a, b) => a - b)[1] ?? 0;
};
const plain = await measure("the same document read by the YAML library and handed on as JSON", () =>
  JSON.parse(JSON.stringify(load(readFileSync(documentFile, "utf8")))),
);
const title = await asMedian(() => ask("project:load-meta", folder));
record({
  name: "name of a novel of 3,000 chapters, after a start",
  took: title,
  limitMs: 500,
  ratio: title / plain.took,
});
const document = await asMedian(async () => {
  await platform.page.request("project:load-document", folder);
});
record({ name: "its whole document for the page", took: document, limitMs: 1200, ratio: document / plain.took });

await ask("project:watch", folder);
/**
 * Counts user and system time of the whole process, in which the application runs too, and turns
 * microseconds into milliseconds. Time spent merely waiting does not count.
 */
const processorTime = () => {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
};
/**
 * The pause after the work lets whatever the watcher sets off count as well. With empty work this
 * gives the idle cost, which the loop below waits to see at 20 ms or less.
 */
const costOf = async (work: () => unknown) => {
  const costs: number[] = [];
  for (let round = 0; round < 5; round++) {
    const before = processorTime();
    await work();
    await pause(1500);
    costs.push(processorTime() - before);
  }
  return costs.sort((a, b) => a - b)[2] ?? 0;
};
// Until the index is made.
while ((await costOf(() => undefined)) > 20);
const chapter = join(folder, "chapters", "新章.md");
const text = "她推开门，雨声忽然近了。\n".repeat(150);
/**
 * The random ending makes every round save different content, so no save repeats the one before.
 */
const save = await costOf(() => ask("project:write-file", chapter, text + Math.random()));
/**
 * The same text goes outside the watched folder, as the cost of a bare write. The ratio divides by
 * at least 1 ms: a save of 12 ms against a write of 0.2 gives 12, not 60.
 */
const write = await costOf(() => writeFileSync(join(home, "新章.md"), text + Math.random()));
record({ name: "processor time of a saved chapter", took: save, limitMs: 30, ratio: save / Math.max(write, 1) });

quit();
rmSync(home, { recursive: true });
