/*
 * Times the world store on a real database in a temporary folder, filled with 3,000 chapters of 30
 * changes each. The order matters: the story is written, the hero is reduced to a late story time,
 * and only then do the timings start. Later measurements rewrite the last chapter and move all
 * chapters, so they work on the state that earlier ones left behind.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { WorldPatchInput } from "@tessary/shared-contracts";
import { createDatabase } from "../apps/desktop/shell/main/ground/database/connection";
import { listLatestInTurns, listSlicesInTurns } from "../apps/desktop/shell/main/story/world-state/in-turns";
import { createWorldStore } from "../apps/desktop/shell/main/story/world-state/world-store";
import { createRecordedLog } from "../tests/support/recorded-log";
import { measure } from "./measure";

const home = mkdtempSync(join(tmpdir(), "tessary-world-store-bench-"));
const database = createDatabase({ dataHome: home, resourcesDir: home, log: createRecordedLog().log });
const store = createWorldStore(database);

const PROJECT = "00001";
const HERO = "character:hero";
const CHAPTERS = 3_000;
/**
 * Comes to 29,950, the story time of chapter 2,995. Four chapters lie beyond it, which is 40 of
 * the hero's 30,000 changes.
 */
const LAST_CHECKPOINT = CHAPTERS * 10 - 50;

/**
 * The 30 places of a chapter give 30 different paths, and later chapters come back to them:
 * chapter 100, place 5 writes 705 % 400, so /facts/305.
 */
const change = (subjectId: string, chapter: number, place: number): WorldPatchInput => ({
  subjectId,
  path: `/facts/${(chapter * 7 + place) % 400}`,
  op: "replace",
  value: `第${chapter}章的变化`,
  axis: "physical",
});
const writeChapter = (chapter: number) => {
  const patches = Array.from({ length: 30 }, (_, place) =>
    change(place < 10 ? HERO : `character:${(chapter + place) % 2_000}`, chapter, place),
  );
  const subjects = patches.map(({ subjectId }) => ({ id: subjectId, type: "character" }));
  const storyTime = chapter * 10;
  store.insertWorldSlice(
    PROJECT,
    { id: `e${chapter}:${storyTime}`, storyTime, title: "章" },
    patches,
    subjects,
    "derived",
  );
};
// One transaction around the whole story spares a commit for each chapter.
database.transaction(() => {
  for (let chapter = 0; chapter < CHAPTERS; chapter++) writeChapter(chapter);
});
store.reduceWorldSubjectCheckpointed(PROJECT, HERO, LAST_CHECKPOINT);

await measure("fold of a hero's 30,000 changes", () => store.reduceWorldSubject(PROJECT, HERO));
await measure("the same from the last checkpoint", () => store.reduceWorldSubjectCheckpointed(PROJECT, HERO), {
  limitMs: 50,
});
await measure("snapshot of a story of 90,000 changes", () => store.buildWorldSnapshotCheckpointed(PROJECT), {
  limitMs: 50,
});
await measure("a chapter's changes written anew", () => writeChapter(CHAPTERS - 1), { limitMs: 50 });

const placesFrom = (first: number) =>
  new Map(Array.from({ length: CHAPTERS }, (_, chapter) => [`e${chapter}`, first + chapter]));
/**
 * Raised on each run, so e0 goes from place 0 to 1, then to 2. With a fixed value, a second run
 * would find every chapter already in place.
 */
let first = 0;
store.backfillWorldSliceEpisodeIds(PROJECT, placesFrom(first));
await measure(
  "a chapter put before 3,000 others",
  () => {
    first++;
    store.placeEpisodes(PROJECT, placesFrom(first));
  },
  { limitMs: 200 },
);

await measure(
  "the world panel's counts after a chapter was written",
  () => {
    writeChapter(CHAPTERS - 1);
    return store.readWorldCounts(PROJECT);
  },
  { limitMs: 200, baseline: () => [store.listWorldAnchorStats(PROJECT), store.listWorldSubjectActivityStats(PROJECT)] },
);
await measure("every change of the story, with pauses for others", () => listSlicesInTurns(store, PROJECT, {}), {
  baseline: () => store.listWorldSlices(PROJECT, { withPatches: true }),
});
await measure("the latest change of each of 2,000 subjects", () => listLatestInTurns(store, PROJECT, {}), {
  limitMs: 1500,
});

// The database is closed first, since some platforms refuse to delete a file that is still open.
database.closeDb();
rmSync(home, { recursive: true });
