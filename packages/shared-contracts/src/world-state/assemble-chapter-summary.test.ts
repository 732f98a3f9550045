/*
 * Exercises the chapter summary assembler on a chapter with index 10 that spans story times 100 to
 * 109. Each assembler test passes only the input it is about to `summarize`, which fills in the
 * rest, runs the assembler and checks the result against the storage schema before handing it
 * back. The small factories build subjects, promises and beats, and the promise tests derive their
 * standings with the real ledger code. The last test looks at the request schema alone.
 */
import { expect, test } from "vitest";
import { type PromiseBeat, promiseBeatSchema, promiseEntrySchema } from "../story-ledgers/promise-records";
import { bookPlaces, promisesAfter } from "../story-ledgers/promises-by-chapter";
import {
  assembleChapterStateSummary,
  type ChapterSummaryInput,
  type ChapterSummarySubject,
} from "./assemble-chapter-summary";
import { chapterStateSummarySchema, queryChapterSummaryRequestSchema } from "./chapter-state-summary";

/** Checks on the way that the summary can be stored. */
function summarize(input: Partial<ChapterSummaryInput>) {
  // The default lists are empty, not null, so that no degraded note comes from the defaults
  // themselves.
  const { summary } = assembleChapterStateSummary({
    episodeId: "e10",
    episodeIndex: 10,
    storyTimeStart: 100,
    storyTimeEnd: 109,
    subjects: [],
    chapterPatches: [],
    promises: [],
    beatsBefore: [],
    chapterBeats: [],
    beatsNextEpisode: [],
    nextEpisodeId: "e11",
    ...input,
  });
  // Parsing throws when a list exceeds its cap, and it strips unknown members, so a stray member
  // would break the equality.
  expect(chapterStateSummarySchema.parse(summary)).toEqual(summary);
  return summary;
}

/**
 * First seen at 1, long before the chapter starts at 100, so these subjects do not turn up as new
 * entities.
 */
const subject = (
  subjectId: string,
  lastActiveEpisodeIndex: number | null,
  endState?: ChapterSummarySubject["endState"],
) => ({
  subjectId,
  type: "character",
  firstSeenStoryTime: 1,
  lastActiveEpisodeIndex,
  endState,
});
const promise = (id: string, fields: object = {}) =>
  promiseEntrySchema.parse({ id, title: id, summary: "欠读者", ...fields });
/**
 * The id is made of promise and kind, so two beats of one kind on one promise would share an id.
 */
const beat = (promiseId: string, kind: PromiseBeat["kind"], note?: string) =>
  promiseBeatSchema.parse({ id: `${promiseId}-${kind}`, promiseId, sceneRef: "s1", kind, note });

test("a subject stays active for two chapters after its last change", () => {
  // At index 10 activity reaches back to 10 - 2 = 8: "b" at 8 is just inside, "old" at 7 just
  // outside, and "never" belongs to neither list.
  const subjects = [subject("old", 7), subject("b", 8, { hp: 1 }), subject("a", 10, { hp: 2 }), subject("never", null)];
  const { characterEndStates, oracleDormant, truncated } = summarize({
    subjects: [...subjects, subject("bare", 10, {})],
  });
  // "bare" is active but has an empty state, so it is left out here without becoming dormant.
  expect(characterEndStates.map((entry) => entry.subjectId)).toEqual(["a", "b"]);
  expect(oracleDormant).toEqual([{ subjectId: "old" }]);
  expect(truncated).toBe(false);
});

test("without the episode's index nobody is called dormant, and the summary says why", () => {
  // "old" has a known activity index, which is what makes the missing episode index worth a note.
  const subjects = [subject("old", 3), subject("folded", null, { hp: 1 })];
  const summary = summarize({ episodeIndex: null, subjects, promises: null });
  expect(summary.characterEndStates.map((entry) => entry.subjectId)).toEqual(["folded"]);
  expect(summary.oracleDormant).toEqual([]);
  expect(summary.degradedNote).toBe(
    "episode_outlines 缺 index：活跃 cast / dormancy 判定降级（仅收录已折叠 subject，不标 dormant）；promise_registry 缺失：伏笔变更 / 未决承诺 / 下章回收降级为空",
  );
  // With no subjects nothing is lost by the missing index, so there is nothing to explain.
  expect(summarize({ episodeIndex: null })).not.toHaveProperty("degradedNote");
});

test("a list that is cut says so", () => {
  // One more than the cap of 12. The padding makes text order equal number order; unpadded, "c10"
  // would come before "c2".
  const cast = Array.from({ length: 13 }, (_, at) => subject(`c${String(at).padStart(2, "0")}`, 10, { hp: at }));
  const { characterEndStates, truncated } = summarize({ subjects: cast.toReversed() });
  expect(characterEndStates.map((entry) => entry.subjectId)).toEqual(cast.slice(0, 12).map((entry) => entry.subjectId));
  expect(truncated).toBe(true);
});

test("changed relations and new faces are listed in the order of the story", () => {
  const change = { subjectId: "a", path: "/trust", op: "replace", axis: "relational" } as const;
  const seen = (subjectId: string, firstSeenStoryTime: number) => ({ ...subject(subjectId, null), firstSeenStoryTime });
  const input = {
    chapterPatches: [
      { ...change, storyTime: 105, summary: "反目" },
      { ...change, storyTime: 101 },
      { ...change, storyTime: 100, axis: "physical" as const },
    ],
    subjects: [seen("last", 109), seen("later", 110), seen("first", 100), seen("before", 99)],
  };
  const { relationshipChanges, newEntities } = summarize(input);
  // The physical patch is dropped, 101 comes before 105, and the patch without a summary is
  // described by its op and path.
  expect(relationshipChanges.map((entry) => entry.summary)).toEqual(["replace /trust", "反目"]);
  // Both ends of the range count: 100 and 109 are in, 99 and 110 are out.
  expect(newEntities.map((entry) => entry.subjectId)).toEqual(["first", "last"]);
  expect(summarize({ ...input, storyTimeStart: null, storyTimeEnd: null }).newEntities).toEqual([]);
});

test("promises are followed through the chapter and into the next", () => {
  const planted = beat("moved", "plant");
  const moved = beat("moved", "advance");
  const promises = [
    promise("due", { deadlineEpisodeId: "e11" }),
    promise("moved", { deadlineEpisodeId: "e11" }),
    promise("paid", { autoFulfill: false, deadlineEpisodeId: "e11" }),
    promise("done", { status: "abandoned", deadlineEpisodeId: "e11" }),
  ];
  const beats = [planted, moved, beat("paid", "payoff")];
  const summary = summarize({
    promises: promisesAfter({ promises, beats }, bookPlaces([])),
    beatsBefore: [planted],
    chapterBeats: [moved, beat("paid", "payoff"), beat("unknown", "plant")],
    beatsNextEpisode: [beat("moved", "payoff", "当众揭穿"), beat("moved", "advance"), beat("paid", "payoff")],
  });
  // "moved" was planted before the chapter and "paid" had no beat at all, hence the two different
  // starting stages. The beat for "unknown" matches no promise and is skipped.
  expect(summary.foreshadowChanges).toEqual([
    {
      promiseId: "moved",
      title: "moved",
      stageChange: { from: "planted", to: "echoed" },
      beatKind: "advance",
      sceneRef: "s1",
    },
    {
      promiseId: "paid",
      title: "paid",
      stageChange: { from: "unplanted", to: "paid_off" },
      beatKind: "payoff",
      sceneRef: "s1",
    },
  ]);
  // "paid" is settled and "done" was abandoned, so neither is still open.
  expect(summary.openPromises.map(({ promiseId, stage }) => `${promiseId} ${stage}`)).toEqual([
    "due unplanted",
    "moved echoed",
  ]);
  // "moved" has two beats and a deadline in the next chapter, yet appears once, with the note of
  // its first beat. "paid" is left out although it has both as well.
  expect(summary.nextChapterPayoffs).toEqual([
    { promiseId: "moved", title: "moved", note: "当众揭穿" },
    { promiseId: "due", title: "due", note: "deadline 到期" },
  ]);
});

test("a query never lists every chapter by accident", () => {
  const accepts = (episodeIds: string[]) => queryChapterSummaryRequestSchema.safeParse({ episodeIds }).success;
  expect(accepts([])).toBe(false);
  // `String` gets undefined for each element, so all ids are the same text; only their number
  // matters here.
  expect(accepts(Array.from({ length: 50 }, String))).toBe(true);
  expect(accepts(Array.from({ length: 51 }, String))).toBe(false);
});
