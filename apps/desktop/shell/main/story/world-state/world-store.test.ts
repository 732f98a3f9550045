/*
 * Runs the world store against a real database in a fresh temporary folder for each test. The
 * tests write slices with patches and subjects through insertWorldSlice, then read them back as
 * folded states, listings, counts, references and chapter summaries. Much turns on what a later
 * write does to what is already there: which amendments stay, which checkpoints still hold, which
 * summaries are overtaken. Some tests go past the store with raw SQL, to leave rows it has to pass
 * over or to cut a write short. The helpers share home, database and store, which beforeEach
 * replaces.
 */
import { cpSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  applyPatches,
  type ChapterStateSummary,
  type WorldPatchInput,
  type WorldSliceInput,
} from "@tessary/shared-contracts";
import fc from "fast-check";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDatabase, type StoryDatabase } from "../../ground/database/connection";
import { chapterSummaryEntryId } from "../../ground/database/entry-ids";
import { createWorldStore, type WorldStore } from "./world-store";

const PROJECT = "00001";
const COPY = "00002";
let home: string;
let database: StoryDatabase;
let store: WorldStore;

const open = (dataHome: string) => createDatabase({ dataHome, resourcesDir: dataHome, log: createRecordedLog().log });
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "world-store-"));
  database = open(home);
  store = createWorldStore(database);
});
afterEach(() => {
  // Closing comes first, because Windows refuses to delete a file that is still open.
  database.closeDb();
  rmSync(home, { recursive: true });
});

/**
 * No episodeId is set unless rest brings one. The store can still tell the episode from the id:
 * ep-1:10 belongs to ep-1.
 */
const slice = (id: string, storyTime: number, rest: Partial<WorldSliceInput> = {}): WorldSliceInput => ({
  id,
  storyTime,
  title: "断桥",
  ...rest,
});
const put = (subjectId: string, path: string, value: WorldPatchInput["value"], rest: Partial<WorldPatchInput> = {}) =>
  ({ subjectId, path, op: "replace", value, axis: "physical", ...rest }) as WorldPatchInput;
const lin = { id: "lin", type: "character", name: "林风" };
/**
 * What is passed as rest becomes the whole summary, cast without a check, so that a test can store
 * a storyTimeStart that is text instead of a number.
 */
const summarise = (episodeId: string, episodeIndex: number | null, storyTimeEnd: number | null, rest: object = {}) => {
  store.upsertChapterSummary(PROJECT, {
    episodeId,
    episodeIndex,
    storyTimeEnd,
    summary: rest as ChapterStateSummary,
    tokenEstimate: 9,
    truncated: true,
    patchRowidHigh: 7,
  });
  database
    .getDb()
    .prepare(
      `INSERT INTO tessary_entry (entry_id, project_id, entry_type, source_kind, name, body_text)
       VALUES (?, ?, 'chapter_summary', 'chapter_summary', '摘要', '摘要')`,
    )
    .run(chapterSummaryEntryId(PROJECT, episodeId), PROJECT);
};

it("keeps a correction when its chapter is read again, until the text was rewritten", () => {
  const write = (source: "derived" | "amendment", ...values: string[]) =>
    store.insertWorldSlice(
      PROJECT,
      slice("ep-1:10", 10),
      values.map((value) => put("lin", "/mood", value)),
      [],
      source,
    );
  const moods = () => store.listWorldPatches(PROJECT, "lin").map(({ value }) => value);
  write("amendment", "怒");
  write("amendment", "惧");
  write("derived", "喜", "忧");
  // The second amendment replaced the first, as both change /mood in one slice. The two derived
  // patches both stay and come before the amendment, though written after it, so the fold ends at
  // 惧.
  expect(moods()).toEqual(["喜", "忧", "惧"]);
  expect(store.reduceWorldSubject(PROJECT, "lin").state).toEqual({ mood: "惧" });

  store.insertWorldSlice(PROJECT, slice("ep-1:12", 12), [put("lin", "/at", "井")], [], "amendment");
  summarise("ep-1", 1, 12);
  write("derived", "静");
  expect(moods()).toEqual(["静", "惧", "井"]);
  store.insertWorldSlice(PROJECT, slice("ep-1:12", 12), [put("lin", "/with", "苏")], [], "amendment");
  // The slices were written without an episodeId. The backfill sets it before the amendments are
  // marked by episode.
  store.backfillWorldSliceEpisodeIds(PROJECT);
  store.markAmendmentsOvertaken(PROJECT, "ep-1");
  store.insertWorldSlice(PROJECT, slice("ep-1:12", 12), [put("lin", "/at", "桥")], [], "amendment");
  write("derived", "静");
  // 惧 and 苏 were marked and are gone, 苏 even though the new reading wrote to ep-1:10 and not to
  // its slice. 桥 was written after the mark and stays.
  expect(moods()).toEqual(["静", "桥"]);
});

// The plain fold is the yardstick. Reads leave checkpoints behind, so a later write that failed to
// forget a stale one would show up as a difference between the two folds.
it("folds from checkpoints what a fold of everything gives, whatever is written in between", () => {
  const subjectId = fc.constantFrom("lin", "su");
  const at = fc.option(fc.integer({ min: 0, max: 6 }), { nil: undefined });
  const change = fc.record({
    subjectId,
    op: fc.constantFrom("replace", "increment"),
    path: fc.constantFrom("/a", "/b"),
    value: fc.integer({ min: 0, max: 9 }),
    axis: fc.constant("physical"),
  });
  const write = fc.record({
    id: fc.constantFrom("x", "y", "z"),
    storyTime: fc.integer({ min: 0, max: 6 }),
    source: fc.constantFrom("derived" as const, "amendment" as const),
    patches: fc.array(change as fc.Arbitrary<WorldPatchInput>, { maxLength: 3 }),
    asked: subjectId,
    at,
    before: fc.integer({ min: 0, max: 2 }),
  });
  // What belongs to no chapter has no place.
  const places: Record<string, number | undefined> = { x: 0, y: 1 };
  let run = 0;
  fc.assert(
    fc.property(fc.array(write, { maxLength: 12 }), (writes) => {
      // fast-check calls the property many times within one test, hence on one database. A project
      // of its own keeps a run from seeing the slices of the run before.
      const projectId = String(++run);
      for (const { id, storyTime, source, patches, asked, at, before } of writes) {
        const written = { ...slice(id, storyTime), episodeIndex: places[id] };
        store.insertWorldSlice(projectId, written, patches, [], source);
        const { state, issues } = store.reduceWorldSubject(projectId, asked, at);
        const fold = store.reduceWorldSubjectCheckpointed(projectId, asked, at);
        expect([fold.state, fold.issueCount]).toEqual([state, issues.length]);

        // What a scene may know: nothing of its own episode, an earlier episode up to and
        // including the moment, a later one strictly before it. With at 4 and before 0, a patch of
        // y at 3 counts and one at 4 does not; with before 2, the one at 4 counts too. The 9 lies
        // beyond the latest possible time of 6, so it takes in everything.
        const told = store.listWorldPatches(projectId, asked, at ?? 9).filter(({ sliceId, storyTime }) => {
          const place = places[sliceId];
          return place === undefined || (place !== before && (storyTime < (at ?? 9) || place < before));
        });
        const scene = { storyTime: at ?? 9, episodeIndex: before };
        expect(store.reduceWorldSubjectBefore(projectId, asked, scene).state).toEqual(applyPatches({}, told).state);
      }
    }),
  );
});

it("starts from the latest checkpoint that still holds", () => {
  const db = database.getDb();
  store.insertWorldSlice(PROJECT, slice("a", 50), [put("lin", "/hp", 5), put("lin", "/mp", 1)], [lin], "derived");
  // There is nothing to start from yet, so both patches are folded. The read leaves a checkpoint
  // at the time asked for, 80, not at 50 where the patches lie.
  expect(store.reduceWorldSubjectCheckpointed(PROJECT, "lin", 80)).toMatchObject({
    checkpointHit: false,
    patchesFolded: 2,
  });
  store.reduceWorldSubjectCheckpointed(PROJECT, "lin", 49);
  // The write at 90 lies after the checkpoint at 80, which therefore survives it. The path bad has
  // no leading slash and becomes an issue instead of a change.
  store.insertWorldSlice(PROJECT, slice("b", 90), [put("lin", "/hp", 7), put("lin", "bad", 7)], [], "derived");
  // patchesFolded counts the two patches of slice b that came on top of the checkpoint,
  // hitPatchCountFolded the two already inside it.
  expect(store.reduceWorldSubjectCheckpointed(PROJECT, "lin")).toEqual({
    state: { hp: 7, mp: 1 },
    issues: [expect.objectContaining({ path: "bad" })],
    issueCount: 1,
    patchesFolded: 2,
    checkpointHit: true,
    hitAtStoryTime: 80,
    hitPatchCountFolded: 2,
  });

  const { state, issueCount } = store.reduceWorldSubjectCheckpointed(PROJECT, "lin", 90);
  // Four patches exist by now. The checkpoint at 95 claims to reach up to rowid 99, which no patch
  // has, and is passed over for the one at 90.
  store.insertWorldCheckpoints(PROJECT, [
    { subjectId: "lin", atStoryTime: 90, state, issueCount, patchRowidHigh: 4, patchCountFolded: 4 },
    { subjectId: "lin", atStoryTime: 95, state, issueCount, patchRowidHigh: 99, patchCountFolded: 4 },
  ]);
  const hit = () => store.getLatestWorldCheckpoint(PROJECT, "lin")?.atStoryTime;
  expect(hit()).toBe(90);
  // A state has to be an object. With a list in its place the checkpoint is skipped and the next
  // older one answers.
  db.exec("UPDATE tessary_world_checkpoint SET state = '[]' WHERE at_story_time = 90");
  expect(hit()).toBe(80);
  // A patch that came without its write having forgotten the checkpoints after it.
  db.exec(`INSERT INTO tessary_world_patch (id, slice_id, project_id, subject_id, path, op, value, axis, source)
    VALUES ('late', 'a', '${PROJECT}', 'lin', '/hp', 'replace', '6', 'physical', 'amendment')`);
  // The late patch belongs to slice a at 50, so three patches now lie before 80, while the
  // checkpoint there has folded two.
  expect(hit()).toBeUndefined();
});

it("shows where the first subjects of the story stand, and stores nothing for it", () => {
  // The ids run against the order of first appearance, from d at 0 to a at 3, so a listing sorted
  // by id would fail.
  const subjects = ["d", "c", "b", "a"].map((id, place) => ({ id, type: "item", firstSeenStoryTime: place }));
  const patches = [put("d", "/at", "桥"), put("c", "/hp", 1), put("a", "/at", "井")];
  store.insertWorldSlice(PROJECT, slice("x", 0), patches, subjects, "derived");
  // c has no at, b has no patches, and a is first seen at 3, after the moment asked for, although
  // its patch lies at 0. That leaves d.
  expect(store.buildWorldSnapshotCheckpointed(PROJECT, 2, { attrs: ["at"] })).toEqual({
    at: 2,
    subjects: [{ subjectId: "d", state: { at: "桥" }, issueCount: 0 }],
  });
  expect(
    store
      .buildWorldSnapshotCheckpointed(PROJECT, undefined, { subjectCap: 2 })
      .subjects.map((entry) => entry.subjectId),
  ).toEqual(["d", "c"]);
  expect(store.getLatestWorldCheckpoint(PROJECT, "d")).toBeUndefined();
});

it("keeps the slices of a copied project apart from the original's", () => {
  const write = (projectId: string, value: string) =>
    store.insertWorldSlice(projectId, slice("ep-1:10", 10), [put("lin", "/at", value)], [lin], "derived");
  // The writes alternate under one slice id, so a replacement that went by the id alone would
  // delete the other project's patches.
  write(PROJECT, "桥");
  write(COPY, "井");
  write(PROJECT, "山");
  write(COPY, "河");
  for (const [projectId, value] of [
    [PROJECT, "山"],
    [COPY, "河"],
  ] as const) {
    expect(store.listWorldSlices(projectId, { episodeId: "ep-1", withPatches: true })).toEqual([
      { ...slice("ep-1:10", 10), projectId, patches: [expect.objectContaining({ sliceId: "ep-1:10", value })] },
    ]);
    expect(store.listLastPatchFacts(projectId)).toEqual([{ subjectId: "lin", storyTime: 10, sliceId: "ep-1:10" }]);
    expect(store.backfillWorldSliceEpisodeIds(projectId)).toBe(1);
    expect(store.listWorldSlices(projectId)[0]?.episodeId).toBe("ep-1");
  }
});

it("lets a placeholder fill in what a subject lacks, and nothing else", () => {
  const register = (subject: { type: string; name?: string; sourceCardId?: string; firstSeenStoryTime?: number }) => {
    store.insertWorldSlice(PROJECT, slice("x", 5), [], [{ id: "lin", ...subject }], "derived");
    return store.listWorldSubjects(PROJECT)[0];
  };
  expect(register({ type: "entity", name: "小林" })).toEqual({
    id: "lin",
    type: "entity",
    name: "小林",
    firstSeenStoryTime: 5,
  });
  // The type entity marks a placeholder, so a real type and name replace it. The first sighting is
  // already set, and the given 2 does not move it.
  expect(register({ type: "character", name: "林风", firstSeenStoryTime: 2 })).toMatchObject({
    type: "character",
    name: "林风",
    firstSeenStoryTime: 5,
  });
  expect(register({ type: "entity", name: "某人", sourceCardId: "card-7" })).toMatchObject({
    type: "character",
    name: "林风",
    sourceCardId: "card-7",
  });
});

// The place in the outline decides first: the flashback lies at story time 1, before all the ends,
// yet overtakes ep-2 alone because its index is 2. Without a place story time decides, so 25
// overtakes the summaries ending at 30 and 40 and not the one at 10. Without an episode nothing
// can be ruled out, not even aside, which has neither place nor end.
it.each<[string, WorldSliceInput & { episodeIndex?: number }, overtaken: string[]]>([
  ["its episode and those after it", slice("ep-1:25", 25), ["ep-1", "ep-2"]],
  ["both episodes of a slice that moves", slice("old", 1, { episodeId: "ep-2" }), ["ep-0", "ep-1", "ep-2"]],
  ["those behind a flashback", { ...slice("ep-9:1", 1), episodeIndex: 2 }, ["ep-2"]],
  ["what ends later, where an episode has no place", slice("ep-9:25", 25), ["ep-1", "ep-2"]],
  ["everything, where the episode is unknown", slice("loose", 25), ["aside", "ep-0", "ep-1", "ep-2"]],
])("has the summaries made anew of %s", (_, written, overtaken) => {
  // Written before the summaries exist, so that it overtakes none of them. The second case moves
  // this slice from ep-0 to ep-2, which is why its list begins at ep-0.
  store.insertWorldSlice(PROJECT, slice("old", 1, { episodeId: "ep-0" }), [], [], "derived");
  summarise("ep-0", 0, 10);
  summarise("ep-1", 1, 30);
  summarise("ep-2", 2, 40);
  summarise("aside", null, null);
  store.insertWorldSlice(PROJECT, written, [], [], "derived");
  expect(store.listOvertakenSummaries(PROJECT).sort()).toEqual(overtaken);
  expect(store.listChapterSummaries(PROJECT)).toHaveLength(4);
});

it("leaves everything as it was when the process ends in the middle of a write", () => {
  const db = database.getDb();
  const hero = { id: "character:lin", type: "character", name: "林风" };
  store.insertWorldSlice(PROJECT, slice("ep-1:10", 10), [put(hero.id, "/at", "桥")], [hero], "derived");
  store.reduceWorldSubjectCheckpointed(PROJECT, hero.id);
  summarise("ep-1", 1, 10);
  const stateOf = (opened: StoryDatabase) =>
    ["subject", "slice", "patch", "checkpoint"]
      .map((kind) => `tessary_world_${kind}`)
      .concat("tessary_chapter_summary", "tessary_entry")
      .map((table) => opened.getDb().prepare(`SELECT * FROM ${table}`).all());
  const before = stateOf(database);

  const ends = join(home, "ends");
  let end = 0;
  // Called from inside the write, it copies the database files as they lie on disk at that
  // instant, which is what a process ending there would leave.
  db.function("end_here", () => {
    // The -wal file has to come along, as committed rows may be there and not yet in projects.db.
    // SQLite ignores frames of an unfinished transaction in it when it opens the copy.
    for (const file of ["projects.db", "projects.db-wal"]) {
      cpSync(join(home, "data", file), join(ends, String(end), "data", file));
    }
    return ++end;
  });
  for (const [table, event] of [
    ["tessary_world_slice", "UPDATE"],
    ["tessary_world_patch", "DELETE"],
    ["tessary_world_patch", "INSERT"],
    ["tessary_world_subject", "UPDATE"],
    ["tessary_world_checkpoint", "DELETE"],
    ["tessary_chapter_summary", "UPDATE"],
  ]) {
    // A temporary trigger lives in the connection and not in the file, so the copies open without
    // it. Here end numbers the trigger names; it goes back to 0 to number the folders.
    db.exec(`CREATE TEMP TRIGGER end_${end++} AFTER ${event} ON main.${table} BEGIN SELECT end_here(); END`);
  }
  end = 0;
  store.insertWorldSlice(
    PROJECT,
    slice("ep-1:10", 5),
    [put(hero.id, "/at", "井")],
    [{ ...hero, name: "林" }],
    "derived",
  );
  // Six folders prove that all six triggers fired. Without this the loop could pass with a step
  // untested.
  expect(readdirSync(ends)).toHaveLength(6);
  for (const name of readdirSync(ends)) {
    const left = open(join(ends, name));
    expect(left.getDb().pragma("integrity_check", { simple: true })).toBe("ok");
    expect(stateOf(left)).toEqual(before);
    left.closeDb();
  }
});

it("finds slices by what they change, and the changes that name a subject", () => {
  const ring = { id: "ring", type: "item" };
  const holder = put("ring", "/holder", ["subject://lin"]);
  store.insertWorldSlice(PROJECT, slice("b", 2, { kind: "dream" }), [holder], [ring], "derived");
  // Two near misses for the search for lin: lin-2 merely begins with that id, and LIN differs in
  // case.
  store.insertWorldSlice(
    PROJECT,
    slice("a", 2),
    [
      put("lin", "/ally", "subject://lin-2"),
      put("lin", "/foe", "subject://LIN"),
      put("lin", "/fear", 1, { axis: "emotional" }),
    ],
    [lin],
    "derived",
  );
  store.insertWorldSlice(PROJECT, slice("ep_1:3", 3), [], [], "derived");
  const found = (filter: Parameters<WorldStore["listWorldSlices"]>[1]) =>
    store.listWorldSlices(PROJECT, filter).map(({ id }) => id);
  expect(found({})).toEqual(["a", "b", "ep_1:3"]);
  // These are more ids than the 32,766 parameters SQLite binds to one statement by default.
  expect(found({ at: 2, subjectIds: ["ring", ...Array.from({ length: 40_000 }, String)] })).toEqual(["b"]);
  expect(found({ type: "character" })).toEqual(["a"]);
  expect(found({ episodeId: "ep_1", storyTime: 3 })).toEqual(["ep_1:3"]);
  expect(found({ episodeId: "ep-1" })).toEqual([]);
  const narrowed = store.listWorldSlices(PROJECT, { at: 2, withPatches: true, axis: "emotional" });
  expect(narrowed.map(({ patches }) => patches?.map(({ path }) => path))).toEqual([["/fear"], []]);
  expect(store.listWorldPatches(PROJECT, "lin", 9, ["emotional", "factional"])).toHaveLength(1);
  expect(store.findWorldRefs(PROJECT, "lin")).toEqual([
    { subjectId: "ring", path: "/holder", sliceId: "b", storyTime: 2, value: ["subject://lin"] },
  ]);
});

it("lists summaries in the order of the outline and passes over unreadable ones", () => {
  summarise("third", 2, 30, { storyTimeStart: 21 });
  summarise("b", null, null, { storyTimeStart: "21" });
  summarise("a", null, null);
  summarise("first", 0, 10, { storyTimeStart: 1 });
  summarise("broken", 1, 20);
  database.getDb().exec("UPDATE tessary_chapter_summary SET summary = '{' WHERE episode_id = 'broken'");
  // Summaries with a place come first, then a and b, which have none, by id. The one named broken
  // holds invalid JSON and is left out.
  const order = ["first", "third", "a", "b"];
  expect(store.listChapterSummaries(PROJECT).map(({ episodeId }) => episodeId)).toEqual(order);
  // A summary without a place lies outside a range of indexes, so a is missing although it is
  // named.
  expect(store.listChapterSummaries(PROJECT, { fromIndex: 1, toIndex: 2, episodeIds: ["third", "a"] })).toEqual([
    {
      episodeId: "third",
      episodeIndex: 2,
      storyTimeEnd: 30,
      summary: { storyTimeStart: 21 },
      tokenEstimate: 9,
      truncated: true,
      patchRowidHigh: 7,
      updatedAt: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/),
    },
  ]);
  const windows = store.listEpisodeStoryTimeWindows(PROJECT);
  expect(windows.map(({ episodeId }) => episodeId)).toEqual(order);
  expect(windows.map(({ storyTimeStart }) => storyTimeStart)).toEqual([1, 21, null, null]);
});

it("counts what happens, by subject and by story time", () => {
  // This axis is none of the five that are counted. The patch adds to patchCount but to no entry
  // of axisCounts, so story time 5 shows two patches and one physical.
  const mystic = put("su", "/fate", 1, { axis: "mystic" as "physical" });
  store.insertWorldSlice(PROJECT, slice("x", 5), [put("lin", "/at", "桥"), mystic], [], "derived");
  store.insertWorldSlice(PROJECT, slice("a", 9), [put("lin", "/at", "井")], [], "amendment");
  store.insertWorldSlice(PROJECT, slice("z", 9), [put("lin", "/fear", 1, { axis: "emotional" })], [], "derived");
  expect(store.listLastPatchFacts(PROJECT)).toEqual([
    { subjectId: "lin", storyTime: 9, sliceId: "z" },
    { subjectId: "su", storyTime: 5, sliceId: "x" },
  ]);
  const [activity] = store.listWorldSubjectActivityStats(PROJECT);
  expect(activity).toMatchObject({ subjectId: "lin", patchCount: 3, firstStoryTime: 5, lastStoryTime: 9 });
  expect(activity?.axes.sort()).toEqual(["emotional", "physical"]);
  const none = { physical: 0, cognitive: 0, emotional: 0, relational: 0, factional: 0 };
  expect(store.listWorldAnchorStats(PROJECT)).toEqual([
    { t: 5, subjectCount: 2, patchCount: 2, axisCounts: { ...none, physical: 1 } },
    { t: 9, subjectCount: 1, patchCount: 2, axisCounts: { ...none, physical: 1, emotional: 1 } },
  ]);
});
