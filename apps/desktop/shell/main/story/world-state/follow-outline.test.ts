/*
 * Checks that saving a changed outline moves the chapter places already stored in the ledgers. Two
 * chapters are summarised first, then a third is planned between them.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { type ChapterLedgers, openChapterLedgers } from "../../../../../../tests/support/chapter-ledgers";
import { createOutlineFollower } from "./follow-outline";

let ledgers: ChapterLedgers;

beforeEach(async () => {
  ledgers = await openChapterLedgers();
});
afterEach(() => ledgers.close());

it("counts the chapters in the ledgers as the outline does, also when one is put before them", async () => {
  const { projectId, worldStore, projectDocuments } = ledgers;
  const plan = (...ids: string[]) =>
    ledgers.plan({ episode_outlines: ids.map((id, index) => ({ id, index, title: id })) });
  const places = () =>
    worldStore.listEpisodeStoryTimeWindows(projectId).map(({ episodeId, episodeIndex }) => [episodeId, episodeIndex]);
  plan("e1", "e2");
  for (const episodeId of ["e1", "e2"]) {
    ledgers.tell(episodeId, 1, [{}], [{ id: "lin", type: "character" }]);
    await ledgers.call("materialize_chapter_summary", { episodeId });
  }
  // Subscribed only after the summaries exist, so the follower's first call is for the save that
  // inserts the chapter.
  const stop = projectDocuments.subscribeProjectSaved(createOutlineFollower(ledgers as never));
  plan("e1", "new", "e2");
  // "new" is missing here because it has no summary, yet it takes place 1 and pushes e2 from 1 to
  // 2.
  expect(places()).toEqual([
    ["e1", 0],
    ["e2", 2],
  ]);
  stop();
});
