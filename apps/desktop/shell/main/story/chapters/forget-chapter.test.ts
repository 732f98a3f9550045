/*
 * Tells three chapters into the ledgers, forgets the middle one and checks that its traces are
 * gone while those of its neighbours stay. The ledgers are cleared before the call returns; the
 * beats follow later through the tools answered in memory.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type ChapterLedgers, openChapterLedgers } from "../../../../../../tests/support/chapter-ledgers";
import { mentionRow } from "../../../../../../tests/support/mention-row";
import { answerTools } from "../../../../../../tests/support/tools-in-memory";
import { createForgetChapter } from "./forget-chapter";

let ledgers: ChapterLedgers;

beforeEach(async () => {
  ledgers = await openChapterLedgers();
});
afterEach(() => ledgers.close());

it("leaves of a deleted chapter nothing that the story still takes for told", async () => {
  const { projectId, worldStore, mentionStore } = ledgers;
  ledgers.plan({ episode_outlines: ["e1", "e2", "e3"].map((id, index) => ({ id, index, title: id })) });
  const places = ["码头", "桥", "城"];
  for (const [at, value] of places.entries()) {
    const episodeId = `e${at + 1}`;
    ledgers.tell(episodeId, at, [{ value }], [{ id: "lin", type: "character" }]);
    await ledgers.call("materialize_chapter_summary", { episodeId });
    worldStore.writeSynopsis(projectId, episodeId, value);
    mentionStore.upsertEpisodeMentions(projectId, episodeId, [mentionRow("lin", at + 1)], []);
  }
  // Makes sure that e2 was told at all, since the empty results below would otherwise prove
  // nothing.
  expect(worldStore.listWorldSlices(projectId, { episodeId: "e2" })).toHaveLength(1);

  // Beats with a grounding were read from the text and have to go. The planned one has none and
  // must stay.
  const read = { episodeId: "e2", grounding: "灯灭了。" };
  const calls = answerTools({
    query_promise: () => ({
      beats: [
        { ...read, id: "paid" },
        { episodeId: "e2", id: "planned" },
      ],
    }),
    query_arc: () => ({ beats: [{ ...read, id: "closed" }] }),
    promise_ledger_update: () => ({ ok: true }),
    arc_ledger_update: () => ({ ok: true }),
  });
  const channels = { push: vi.fn() };
  createForgetChapter({ ...ledgers, channels })(projectId, "e2");
  expect(channels.push.mock.calls).toEqual([["world:changed", { projectId, kind: "reset" }]]);
  expect(worldStore.listWorldSlices(projectId).map(({ episodeId }) => episodeId)).toEqual(["e1", "e3"]);
  expect([...worldStore.listSynopses(projectId).keys()]).toEqual(["e1", "e3"]);
  expect(mentionStore.queryMentionLedger(projectId).map(({ episodeId }) => episodeId)).toEqual(["e1", "e3"]);
  expect(worldStore.listChapterSummaries(projectId, { episodeIds: ["e2"] })).toEqual([]);
  // Although e3 says 城, the latest checkpoint left is the one from e1, before the forgotten
  // chapter.
  expect(worldStore.getLatestWorldCheckpoint(projectId, "lin")?.state).toEqual({ at: "码头" });
  const removed = () => calls.flatMap(({ id, parameters }) => (id.endsWith("update") ? parameters.actions : []));
  // Beats are removed in a `setImmediate` callback, so the test has to poll. Promises are finished
  // before arcs begin, which fixes the order.
  await expect.poll(removed).toEqual(["paid", "closed"].map((beatId) => ({ type: "remove_beat", beatId })));
});
