/*
 * Runs the world channels and the store behind them against a real database in a temporary
 * directory. Each test gets a new database, and requests go straight to the registered handlers
 * without any IPC between them. One test follows a small story through the overview and detail
 * answers. Another writes random slices and compares the counts that the store answers with its
 * list queries. The last is a plain table for the text that names a range of episodes.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { WorldPatchInput } from "@tessary/shared-contracts";
import fc from "fast-check";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { createDatabase, type StoryDatabase } from "../../ground/database/connection";
import { computeEpRange } from "./episode-range";
import { registerWorldIpc } from "./world-channels";
import { createWorldStore, type WorldStore } from "./world-store";

const PROJECT = "00001";
let home: string;
let database: StoryDatabase;
let store: WorldStore;
let ask: (channel: string, request: object) => Promise<unknown>;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "world-channels-"));
  database = createDatabase({ dataHome: home, resourcesDir: home, log: createRecordedLog().log });
  store = createWorldStore(database);
  // Stands in for the IPC layer: registration fills this map, and `ask` looks the handler up by
  // its channel.
  const handlers = new Map<string, (request: object) => unknown>();
  const answer = (channel: string, handler: (request: object) => unknown) => handlers.set(channel, handler);
  registerWorldIpc({ answer } as unknown as DesktopChannels, { worldStore: store });
  // Being async, this turns a handler's synchronous throw into a rejection, which the checks with
  // `rejects` need. The request is spread last, so a test can replace the project id.
  ask = async (channel, request) => handlers.get(channel)?.({ projectId: PROJECT, ...request });
});
afterEach(() => {
  // Closed before the directory goes, since some platforms refuse to delete a file that is still
  // open.
  database.closeDb();
  rmSync(home, { recursive: true });
});

const patch = (subjectId: string, axis: WorldPatchInput["axis"], value = 1): WorldPatchInput => ({
  subjectId,
  path: "/x",
  op: "replace",
  value,
  axis,
});
/**
 * The slice id is made of episode and time, so a second write with the same two replaces the
 * derived patches of the first. Subjects are registered only when listed; a patch may name one
 * that is not.
 */
const write = (
  episodeId: string,
  storyTime: number,
  patches: WorldPatchInput[],
  title = "渡口",
  subjects: string[] = [],
) =>
  store.insertWorldSlice(
    PROJECT,
    { id: `${episodeId}:${storyTime}`, episodeId, storyTime, title },
    patches,
    subjects.map((id) => ({ id, type: "character" })),
    "derived",
  );
const NO_AXES = { physical: 0, cognitive: 0, emotional: 0, relational: 0, factional: 0 };

it("shows the story, one of its times, and one of its subjects", async () => {
  expect(await ask("world:overview", {})).toEqual({ subjects: [], anchors: [], patchTotal: 0, latestT: null });
  // The later chapter is written first, and "ghost" stands in a patch without being registered.
  write("ep2", 3, [patch("b", "factional"), patch("ghost", "emotional")], "后到", ["b", "a"]);
  write("ep1", 3, [patch("b", "physical", 2)], "先到");
  write("ep3", 7, []);
  // Both slices at time 3 make one anchor, with the title from ep1. Its three patches touch b and
  // ghost, hence two subjects; "a" is registered but has no patch. The slice at 7 has no patches
  // and gives no anchor, so the latest time stays 3.
  const anchor = {
    t: 3,
    title: "先到",
    label: "先到",
    epRange: "ep1..2",
    subjectCount: 2,
    patchCount: 3,
    axisCounts: { ...NO_AXES, factional: 1, emotional: 1, physical: 1 },
  };
  const b = {
    id: "b",
    type: "character",
    firstSeenStoryTime: 3,
    patchCount: 2,
    lastStoryTime: 3,
    axes: ["physical", "factional"],
  };
  // A subject known from patches alone is shown with the placeholder type.
  const ghost = { ...b, id: "ghost", type: "entity", patchCount: 1, axes: ["emotional"] };
  expect(await ask("world:overview", {})).toEqual({
    subjects: [{ ...b, id: "a", patchCount: 0, lastStoryTime: null, axes: [] }, b, ghost],
    anchors: [anchor],
    patchTotal: 3,
    latestT: 3,
  });
  expect(await ask("world:slice-detail", { t: 3 })).toMatchObject({
    anchor,
    groups: [
      { subject: b, patches: [{ value: 1 }, { value: 2 }] },
      { subject: ghost, patches: [{ axis: "emotional" }] },
    ],
  });
  // A time at which nothing happens gets an empty anchor, not an error.
  expect(await ask("world:slice-detail", { t: 4 })).toEqual({
    anchor: { t: 4, subjectCount: 0, patchCount: 0, axisCounts: NO_AXES },
    groups: [],
  });
  expect(await ask("world:subject-detail", { subjectId: "b" })).toMatchObject({
    patches: [{ value: 1 }, { value: 2 }],
  });
  for (const request of [{ t: 2.5 }, { t: 3, projectId: "" }]) {
    await expect(ask("world:slice-detail", request)).rejects.toThrow();
  }
});

it("keeps counts that are those of the database, whatever is written in between", async () => {
  // Few subjects, axes and slices make it likely that writes meet and replace each other.
  const subjectId = fc.constantFrom("a", "b", "c");
  const axis = fc.constantFrom("physical" as const, "cognitive" as const);
  const patches = fc.array(
    fc.tuple(subjectId, axis).map(([id, on]) => patch(id, on)),
    { maxLength: 3 },
  );
  // The same slices again and again, also at another time than before.
  const step = fc.tuple(fc.integer({ min: 0, max: 3 }), fc.integer({ min: 0, max: 30 }), patches);
  const byId = (one: { subjectId: string }, other: { subjectId: string }) => (one.subjectId < other.subjectId ? -1 : 1);
  // Neither the order of subjects nor that of axes is part of the comparison.
  const settled = (activities: readonly { subjectId: string; axes: string[] }[]) =>
    activities.map((activity) => ({ ...activity, axes: activity.axes.toSorted() })).sort(byId);
  let runs = 0;
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 12 }), fc.nat(12), async (steps, readAfter) => {
      // All runs share one database, so each needs a project of its own to start from nothing.
      const project = `p${runs++}`;
      let early: Promise<unknown> | undefined;
      for (const [place, [slice, storyTime, changes]] of steps.entries()) {
        store.insertWorldSlice(project, { id: `s${slice}`, storyTime, title: "场" }, changes, [], "derived");
        // Not awaited here, so the remaining writes happen before the loop ends and that read is
        // waited for. With five steps and `readAfter` 2, two writes follow it; with 9 there is no
        // early read.
        if (place === readAfter) early = store.readWorldCounts(project);
      }
      await early;
      const { anchors, activities } = await store.readWorldCounts(project);
      // The kept anchors are sorted for the comparison, the listed ones are not: those have to
      // come by rising time.
      expect(anchors.toSorted((one, other) => one.t - other.t)).toEqual(store.listWorldAnchorStats(project));
      expect(settled(activities)).toEqual(settled(store.listWorldSubjectActivityStats(project)));
    }),
    { numRuns: 50 },
  );
});

// Numbers count as numbers, so ep9 comes before ep10, and the order of the input does not matter.
// A shared beginning is written once: ep1-13 to ep1-20 becomes "ep1-13..20", while ep1-9 and ep2-3
// are both written out.
it.each([
  [[undefined, ""], undefined],
  [["ep1-13"], "ep1-13"],
  [["ep1-20", "ep1-13", "ep1-15"], "ep1-13..20"],
  [["ep10", "ep9"], "ep9..10"],
  [["ep12", "ep10"], "ep10..12"],
  [["ep2-3", "ep1-9"], "ep1-9..ep2-3"],
  [["序章", "ep1"], "ep1..序章"],
])("tells the episodes %j as %s", (episodeIds, range) => {
  expect(computeEpRange(episodeIds)).toBe(range);
});
