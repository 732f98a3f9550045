/*
 * Pins down how the world readers treat whole, partial, refused and empty replies. The tests
 * script the tools build_world_snapshot and query_world_slice and compare what the readers return.
 * Two outcomes must stay distinct throughout: undefined for a reading that could not be had, and
 * an empty list or an undefined place in a list for a reading that found nothing there.
 */
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { answerTools } from "../../../../../tests/support/tools-in-memory";
import { logger } from "../../runs/logger";
import {
  fetchCognitionSnapshotViaTool,
  fetchPresenceSignalViaTool,
  fetchWorldPatchesViaTool,
  fetchWorldStateSnapshotsViaTool,
} from "./world-reads";

beforeAll(() => {
  logger.level = "silent";
});
afterEach(() => vi.restoreAllMocks());

/**
 * The value carries the story time, so a folded state shows which patch it came from; more
 * overrides fields to make a patch invalid or change its axis.
 */
const patch = (storyTime: unknown, more = {}) => ({
  subjectId: "贺四",
  path: "/location",
  op: "replace",
  value: `渡口${storyTime}`,
  axis: "physical",
  source: "derived",
  storyTime,
  ...more,
});
const snapshot = (at: number) => ({ at, subjects: [{ subjectId: "贺四", state: { at }, issueCount: 0 }] });
/**
 * 0 to 32: one more than fits into a single call, which forces a second batch.
 */
const storyTimes = Array.from({ length: 33 }, (_, at) => at);

test("asks for at most 32 story times at once and keeps their places", async () => {
  const calls = answerTools({
    // The world is empty at first, and the reply ends before its last snapshot.
    build_world_snapshot: ({ ats }) => {
      // Time 0 gets a snapshot without at, and time 31 gets none, so the first reply holds 31
      // items for 32 times.
      const built = (ats as number[]).filter((at) => at !== 31).map((at) => (at > 0 ? snapshot(at) : { subjects: [] }));
      return { ok: true, snapshots: built };
    },
  });
  const snapshots = await fetchWorldStateSnapshotsViaTool("/novel", storyTimes);
  expect(calls.map(({ parameters }) => (parameters.ats as number[]).length)).toEqual([32, 1]);
  // Snapshots are matched by their at, not by their position; a gap stays as undefined so that
  // callers can still pair results with the times they asked for.
  expect(snapshots?.map((one) => one?.at)).toEqual(storyTimes.map((at) => (at === 0 || at === 31 ? undefined : at)));
  expect(await fetchWorldStateSnapshotsViaTool("/novel", [])).toEqual([]);
  // Still two calls: an empty list of times is answered without asking the tool.
  expect(calls).toHaveLength(2);
});

test("a refused or failed call leaves nothing, however much came before", async () => {
  const warn = vi.spyOn(logger, "warn");
  answerTools({
    // Only the second batch holds a single time, so the first 32 succeed before the refusal comes.
    build_world_snapshot: ({ ats }) =>
      (ats as number[]).length === 1 ? { ok: false, reason: "snapshot_failed" } : { ok: true, snapshots: [] },
  });
  // Undefined for the whole request, not the first batch alone, which would look like a world that
  // is empty later on.
  expect(await fetchWorldStateSnapshotsViaTool("/novel", storyTimes)).toBeUndefined();
  expect(warn).toHaveBeenCalledOnce();

  answerTools({
    build_world_snapshot: () => {
      throw new Error("executeTool not initialized");
    },
  });
  expect(await fetchWorldStateSnapshotsViaTool("/novel", [1])).toBeUndefined();
  expect(await fetchPresenceSignalViaTool("/novel")).toBeUndefined();
});

test("folds the patches itself where nobody builds snapshots", async () => {
  // Learned in s2 at time 3, while the presence patch from time 2 still places the character in
  // s1: the pair that the presence signal below reports.
  const known = patch(3, { axis: "cognitive", path: "/knows/送信人", evidenceSceneId: "s2" });
  const present = patch(2, { path: "/presence_scene", value: "s1" });
  // The last two are invalid, one for a story time given as text, the other for its missing
  // source.
  const patches = [patch(1), present, known, patch("4"), patch(5, { source: undefined })];
  // build_world_snapshot has no answer here, which is what sends the readers to the patches.
  const calls = answerTools({ query_world_slice: () => ({ ok: true, slices: [{ patches }, null, { id: "空" }] }) });

  expect(await fetchWorldPatchesViaTool("/novel")).toEqual([patch(1), present, known]);
  expect(calls[0]?.parameters).toEqual({ withPatches: true });
  const snapshots = await fetchWorldStateSnapshotsViaTool("/novel", [0, 1]);
  // At 0 no patch has taken effect yet, so that place is undefined; at 1 only the first has, which
  // gives 渡口1.
  expect(snapshots).toMatchObject([undefined, { at: 1, subjects: [{ state: { location: "渡口1" } }] }]);
  expect(await fetchCognitionSnapshotViaTool("/novel")).toMatchObject({ characters: [{ facts: [{}] }] });
  expect(await fetchPresenceSignalViaTool("/novel")).toMatchObject([{ presenceSceneId: "s1", evidenceSceneId: "s2" }]);

  answerTools({ query_world_slice: () => ({ ok: true, slices: [] }) });
  // Having no patches is a valid answer here, yet the two snapshots below come back undefined, as
  // nothing can be folded.
  expect(await fetchWorldPatchesViaTool("/novel")).toEqual([]);
  expect(await fetchWorldStateSnapshotsViaTool("/novel", [1])).toBeUndefined();
  expect(await fetchCognitionSnapshotViaTool("/novel")).toBeUndefined();
});

test("passes over replies without substance", async () => {
  const signal = { characterSubjectId: "贺四", factPath: "/knows/信", evidenceSceneId: "s2", presenceSceneId: "s1" };
  // The second signal lacks a story time and is dropped alone.
  const signals = [{ ...signal, storyTime: 1 }, signal];
  answerTools({ build_world_snapshot: () => ({ ok: true, snapshot: { characters: [] }, signals }) });
  expect(await fetchCognitionSnapshotViaTool("/novel")).toBeUndefined();
  // Signals are kept although the snapshot beside them has no characters; below, a null snapshot
  // takes them along.
  expect(await fetchPresenceSignalViaTool("/novel")).toEqual([{ ...signal, storyTime: 1 }]);
  answerTools({ build_world_snapshot: () => ({ ok: true, snapshot: null, signals: [signal] }) });
  expect(await fetchCognitionSnapshotViaTool("/novel")).toBeUndefined();
  expect(await fetchPresenceSignalViaTool("/novel")).toBeUndefined();
});
