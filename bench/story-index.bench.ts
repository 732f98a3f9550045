/*
 * Times the story index and the story search on a real database in a temporary folder. A sample
 * project is indexed with made-up vectors, looked through again unchanged, and then robbed of some
 * vectors. After that the entry table is filled up to 100,000 rows for the searches by words, and
 * a query straight to the vector table times the search by meaning. The steps build on each
 * other's data, so their order cannot be changed freely.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ResolvedModel } from "@tessary/shared-contracts";
import { createDatabase } from "../apps/desktop/shell/main/ground/database/connection";
import { deleteVectors } from "../apps/desktop/shell/main/ground/database/delete-vectors";
import { createStoryIndex } from "../apps/desktop/shell/main/story/story-index/story-index";
import { floatArrayToBuffer } from "../apps/desktop/shell/main/story/story-index/vector-table";
import { createStorySearch } from "../apps/desktop/shell/main/story/story-search/query-story";
import { createWorldStore } from "../apps/desktop/shell/main/story/world-state/world-store";
import { createProjectRepository } from "../apps/desktop/shell/main/workspace/project-registry/project-repository";
import { openProjectDocuments } from "../tests/support/project-documents";
import { createRecordedLog } from "../tests/support/recorded-log";
import { makeSampleProject } from "../tests/support/sample-project";
import { textThreadsInPlace } from "../tests/support/text-threads-in-place";
import { measure, record } from "./measure";

const CHAPTERS = 3_000;
const ENTRIES = 100_000;
const DIMENSION = 1024;
const PROJECT = "00001";

const home = mkdtempSync(join(tmpdir(), "tessary-story-index-bench-"));
const projectDir = join(home, "长夜");
makeSampleProject({ folder: projectDir, chapters: CHAPTERS });

const { log } = createRecordedLog();
const database = createDatabase({ dataHome: home, resourcesDir: home, log });
const { loadProject, readAhead } = openProjectDocuments(home, { log });
// As it is when a project is open.
loadProject(projectDir);
/**
 * Counts only the loads that the index asks for; the one just above went past the counter.
 */
let documentLoads = 0;

/**
 * Computed once and then handed out again and again, so that making vectors adds next to nothing
 * to the measured time. Number 67 gets the same vector as number 3, since 67 % 64 = 3.
 */
const vectors = Array.from({ length: 64 }, (_, seed) =>
  Array.from({ length: DIMENSION }, (_, at) => Math.sin(seed * 0.7 + at * (1 + seed))),
);
const vector = (seed: number) => vectors[seed % vectors.length] ?? [];
/**
 * Runs on over all calls of `embed`, so neighbouring texts get different vectors.
 */
let embedded = 0;
const storyIndex = createStoryIndex({
  database,
  projectRepository: createProjectRepository(database),
  projectDocuments: {
    readAhead,
    loadProject(folder) {
      documentLoads++;
      return loadProject(folder);
    },
  },
  worldStore: createWorldStore(database),
  textThreads: textThreadsInPlace(),
  resolveEmbeddingModel: () => ({ modelId: "embedder" }) as ResolvedModel,
  resolveSummaryModel: async () => undefined,
  log,
  // The provider answers at once, so that our own part is measured.
  embed: async (_model, texts) => texts.map(() => vector(embedded++)),
});

/** The longest time for which nothing else got its turn. */
async function longestPause(work: () => Promise<unknown>): Promise<number> {
  // A timer wants a turn each millisecond, and the largest gap between two turns is the longest
  // pause. With turns at 10, 12 and 52 ms the result is 40.
  let longest = 0;
  let last = performance.now();
  const turn = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  };
  const timer = setInterval(turn, 1);
  await work();
  // Counts the last stretch too. Work that never let the timer run would otherwise give 0.
  turn();
  clearInterval(timer);
  return longest;
}

const rebuild = (force: boolean) => storyIndex.rebuildChapterChunks(PROJECT, projectDir, { force });
/**
 * Overwritten by each run of `measurePause`, so it fits the measurement below only because that
 * has a single round.
 */
let pause = 0;
const measurePause = async () => {
  pause = await longestPause(() => rebuild(true));
};
await measure(`passages and vectors of ${CHAPTERS} chapters made anew`, measurePause, { rounds: 1 });
record({ name: "the longest pause for everything else meanwhile", took: pause });
// Has to stand before the next measurement, whose runs would go on counting.
if (documentLoads !== 1) throw new Error(`The project document was loaded ${documentLoads} times in one run`);
await measure(`the same ${CHAPTERS} chapters looked through, unchanged`, () => rebuild(false), { rounds: 3 });

/**
 * `pluck` gives the bare ids instead of row objects.
 */
const entryIds = database.getDb().prepare<[], string>("SELECT entry_id FROM tessary_entry").pluck().all();
// Each round takes its 100 ids from the front of the list and the baseline takes one from its end,
// so no round repeats a deletion that is already done.
await measure(
  `vectors of 100 entries deleted among ${entryIds.length}`,
  () => database.transaction((db) => deleteVectors(db, entryIds.splice(0, 100))),
  {
    limitMs: 50,
    baseline: () => database.getDb().prepare("DELETE FROM entry_vec WHERE entry_id = ?").run(entryIds.pop()),
  },
);

// Fills the table up to 100,000 rows by repeating the texts already there. The new rows belong to
// project 00002 while the searches ask for 00001, so they are mere ballast that a search has to
// get past. One transaction spares a commit for each row.
database.transaction((db) => {
  const texts = db.prepare<[], string>("SELECT body_text FROM tessary_entry").pluck().all();
  const write = db.prepare(`
    INSERT INTO tessary_entry (entry_id, project_id, entry_type, source_kind, name, body_text, content_hash, model)
    VALUES (?, '00002', 'chapter', 'chapter', '第一章', ?, 'hash', 'embedder')`);
  for (let entry = texts.length; entry < ENTRIES; entry++) write.run(`entry-${entry}`, texts[entry % texts.length]);
});
const searchTessary = createStorySearch({
  database,
  models: {
    // With no model for embedding or ranking, the search has only the words to go by. A call to a
    // model would fail loudly instead of being timed.
    resolveEmbeddingModel: () => undefined,
    resolveRerankModel: () => undefined,
    resolveModelToCall: () => Promise.reject(new Error("There is no model")),
  },
  log,
});
const words = ["引路灯", "账本有两页", "船底的窟窿", "他把灯", "没有撬过", "小时候", "一句话也不肯说", "月底还清"];
const times: number[] = [];
for (let at = 0; at < 100; at++) {
  const start = performance.now();
  const hits = await searchTessary(PROJECT, words[at % words.length] ?? "");
  times.push(performance.now() - start);
  // An empty result would make the times meaningless, so it ends the bench.
  if (hits.length === 0) throw new Error("Nothing was found");
}
/**
 * Place 94 of the sorted times is the 95th smallest: 95 of the 100 searches took that long or
 * less.
 */
const slowest = times.sort((a, b) => a - b)[94] ?? 0;
record({ name: `search by words among ${ENTRIES} entries, 95 of 100 within`, took: slowest, limitMs: 20 });
await measure("search for a name of two characters", () => searchTessary(PROJECT, "小船"), { limitMs: 200 });

/**
 * Asks the vector table directly for the 20 nearest entries, as `searchTessary` was given no
 * embedding model here.
 */
const byMeaning = database
  .getDb()
  .prepare(`SELECT entry_id FROM entry_vec WHERE embedding MATCH ? AND project_id = '${PROJECT}' AND k = 20`);
await measure(`search by meaning in a project of ${CHAPTERS} chapters`, () =>
  byMeaning.all(floatArrayToBuffer(vector(3))),
);
await measure("a start finds all vectors in order", () => storyIndex.reconcileEmbeddingIndexOnStartup());

// Closed before its folder goes: some systems refuse to remove a file that is still open.
database.closeDb();
rmSync(home, { recursive: true });
