/*
 * Checks on a real database in a temporary directory that subjects stored under several ids become
 * one. `live` writes its rows after the first opening, so they have not been migrated yet.
 * `reopen` closes the database and opens it again, which runs `migrateRows` over those rows, and
 * returns the messages about it. The last test calls `mergeSubjectsOfCards` instead, because the
 * migration at opening is given no cards to find names in. Each test gets its own directory, log
 * and store.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  assetCardSchema,
  type ChapterStateSummary,
  type JsonValue,
  type WorldSubject,
} from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDatabase, type StoryDatabase } from "../../ground/database/connection";
import { migrateWorldSubjectIds } from "./migrate-subject-ids";
import { createWorldStore, type WorldStore } from "./world-store";

let home: string;
let database: StoryDatabase;
let store: WorldStore;
let log: ReturnType<typeof createRecordedLog>;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "subject-ids-"));
  log = createRecordedLog();
  const migrateRows = (db: Database) => migrateWorldSubjectIds(db, log.log);
  database = createDatabase({ dataHome: home, resourcesDir: home, log: log.log, migrateRows });
  store = createWorldStore(database);
});
afterEach(() => {
  database.closeDb();
  rmSync(home, { recursive: true });
});

/** Registers the subject as earlier versions did, with a change for each value. */
const live = (projectId: string, subject: Omit<WorldSubject, "firstSeenStoryTime">, ...values: JsonValue[]) =>
  store.insertWorldSlice(
    projectId,
    { id: `${projectId} ${subject.id}`, storyTime: values.length, title: "旧事", episodeId: "later" },
    values.map((value) => ({ subjectId: subject.id, path: "/at", op: "replace", value, axis: "physical" })),
    [subject],
    "derived",
  );
const reopen = () => {
  database.closeDb();
  // Emptied first, so that only the messages of this opening are answered.
  log.entries.length = 0;
  database.getDb();
  return log.entries.filter(({ msg }) => String(msg).includes("id migration")).map(({ msg }) => String(msg));
};
const subjectsOf = (projectId: string) =>
  Object.fromEntries(store.listWorldSubjects(projectId).map(({ id, ...subject }) => [id, subject]));

it("brings the forms of one name together, with all that refers to them", () => {
  // The story time is the number of values: this subject is first seen at 3, the next one at 5,
  // and the merged row keeps the smaller.
  live("1", { id: "Lin Feng", type: "character", name: "林风" }, "桥", "subject://lin_feng", "见 subject://lin_feng");
  live("1", { id: "lin_feng", type: "character" }, 1, 2, 3, 4, 5);
  live("1", { id: "character:Su Wan", type: "character" }, { with: ["subject://Lin Feng"] });
  // Without checkpoints from before the migration there would be none to drop or to move.
  for (const subjectId of ["Lin Feng", "lin_feng", "character:Su Wan"]) {
    store.reduceWorldSubjectCheckpointed("1", subjectId);
  }
  const named = (subjectId: string) => ({ subjectId, path: "/at" });
  // The "?" is an entry without a `subjectId`, which has to come through unchanged.
  const summary = {
    characterEndStates: [named("Lin Feng"), named("lin_feng"), "?"],
    relationshipChanges: [named("Lin Feng"), named("lin_feng")],
  };
  store.upsertChapterSummary("1", {
    episodeId: "ep-1",
    episodeIndex: 0,
    storyTimeEnd: 5,
    summary: summary as unknown as ChapterStateSummary,
    tokenEstimate: 0,
    truncated: false,
    patchRowidHigh: 9,
  });

  expect(reopen()).toEqual(["tessary_world_subject id migration: subjects canonicalized/merged (dogfood R2 #91)"]);
  // `lin_feng` is kept for its 5 patches against 3 and gets a new id, as does `character:Su Wan`,
  // while `Lin Feng` is merged: 2 renamed, 1 merged, and 3 + 5 + 1 patches moved. The two
  // rewritten values are the one that is a reference as a whole and the one inside `with`. A
  // reference in the middle of a sentence stays as it was.
  expect(log.entries.find(({ projectId }) => projectId === "1")).toMatchObject({
    subjectsRenamed: 2,
    subjectsMerged: 1,
    patchesRewritten: 9,
    patchValuesRewritten: 2,
    checkpointsRenamed: 1,
    checkpointsDropped: 2,
    summariesRewritten: 1,
  });
  expect(subjectsOf("1")).toEqual({
    "character:lin_feng": { type: "character", name: "林风", firstSeenStoryTime: 3 },
    "character:su-wan": { type: "character", firstSeenStoryTime: 1 },
  });
  expect(store.listWorldPatches("1", "character:lin_feng").map(({ value }) => value)).toEqual([
    "桥",
    "subject://character:lin_feng",
    "见 subject://lin_feng",
    ...[1, 2, 3, 4, 5],
  ]);
  expect(store.getLatestWorldCheckpoint("1", "character:lin_feng")).toBeUndefined();
  // Su Wan was merged with nobody, so the checkpoint still covers all patches of the subject and
  // moves along; only the reference in its state had to change.
  expect(store.getLatestWorldCheckpoint("1", "character:su-wan")?.state).toEqual({
    at: { with: ["subject://character:lin_feng"] },
  });
  expect(store.listChapterSummaries("1")[0]?.summary).toEqual({
    characterEndStates: [named("character:lin_feng"), "?"],
    relationshipChanges: [named("character:lin_feng"), named("character:lin_feng")],
  });
  expect(reopen()).toEqual([]);
});

it("gives a subject the id of its card, and touches nothing where it is unclear who is who", () => {
  live("1", { id: "card-7", type: "character", sourceCardId: "card-7" }, 1);
  // Has more patches, 2 against 1, yet the row that already bears the card's id is the one kept.
  // It takes over the name from here.
  live("1", { id: "Card 7", type: "character", name: "林风" }, 1, 2);
  live("2", { id: "Su", type: "character", sourceCardId: "card-1" }, 1);
  live("2", { id: "su", type: "character", sourceCardId: "card-2" }, 1);
  // The card's id belongs to a thing already.
  live("3", { id: "Lin", type: "character", sourceCardId: "sword" }, 1);
  // Could well be renamed on its own, but shares a transaction with `Lin`, whose new id `sword` is
  // taken, so it keeps its old id too.
  live("3", { id: "Zhou", type: "character" }, 1);
  live("3", { id: "sword", type: "item", sourceCardId: "ring" }, 1);
  const unclear = [subjectsOf("2"), subjectsOf("3")];

  expect(reopen()).toEqual([
    "tessary_world_subject id migration: subjects canonicalized/merged (dogfood R2 #91)",
    "world subject id migration: group with multiple distinct card anchors skipped (ambiguous identity)",
    "tessary_world_subject id migration failed for project (skipped, retried next startup)",
  ]);
  expect(subjectsOf("1")).toEqual({
    "card-7": { type: "character", name: "林风", sourceCardId: "card-7", firstSeenStoryTime: 1 },
  });
  expect([subjectsOf("2"), subjectsOf("3")]).toEqual(unclear);
});

it("makes a person of an alias one with its card as soon as the card has the name", () => {
  const card = (aliases: string[]) =>
    assetCardSchema.parse({ id: "char-song", type: "character", name: "宋闻", basics: { aliases } });
  live("1", { id: "char-song", type: "character", name: "宋闻", sourceCardId: "char-song" }, "桥");
  live("1", { id: "entity:宋公子", type: "entity" }, "井", "城");
  store.mergeSubjectsOfCards("1", [card([])], log.log);
  expect(Object.keys(subjectsOf("1"))).toEqual(["char-song", "entity:宋公子"]);

  store.mergeSubjectsOfCards("1", [card(["宋公子"])], log.log);
  expect(subjectsOf("1")).toMatchObject({ "char-song": { type: "character", sourceCardId: "char-song" } });
  // `toMatchObject` lets further subjects pass, so their number is checked separately.
  expect(store.listWorldSubjects("1")).toHaveLength(1);
  // 城 was written at story time 2 and 桥 at 1, so the patch of the former alias has the last word.
  expect(store.reduceWorldSubject("1", "char-song").state).toEqual({ at: "城" });
  expect(reopen()).toEqual([]);

  // Two cards with the name: nobody knows who is meant.
  live("1", { id: "entity:老秦", type: "entity" }, "渡口");
  const namesakes = ["a", "b"].map((id) => assetCardSchema.parse({ id, type: "character", name: "老秦" }));
  store.mergeSubjectsOfCards("1", namesakes, log.log);
  expect(Object.keys(subjectsOf("1"))).toEqual(["char-song", "entity:老秦"]);
});
