/*
 * Prepares five chapters whose ledgers differ and checks the status reported for them. Chapters
 * one to three get a summary, then two has its mentions degraded and three gets a note on its
 * stored summary; four has a bare synopsis and five nothing. The status function is then asked for
 * the whole project, one chapter, an unknown chapter and a folder beside the project.
 */
import { expect, it, onTestFinished } from "vitest";
import { openChapterLedgers } from "../../../../../../tests/support/chapter-ledgers";
import { sampleDocument } from "../../../../../../tests/support/sample-project";
import { createDerivationStatus } from "./derivation-status";

it("tells which chapters have a summary, and which were rewritten since", async () => {
  const ledgers = await openChapterLedgers();
  onTestFinished(ledgers.close);
  const { folder, worldStore, projectId } = ledgers;
  const document = sampleDocument({ chapters: 5 });
  ledgers.plan(document);
  const [one = "", two = "", three = "", four = "", five = ""] = document.novel?.chapters.map(({ id }) => id) ?? [];
  const [first = "", second = "", third = "", fourth = ""] = document.episode_outlines?.map(({ id }) => id) ?? [];
  for (const episodeId of [first, second, third]) await ledgers.call("materialize_chapter_summary", { episodeId });
  // A synopsis alone does not count as a summary, so chapter four is expected to be stale like the
  // untouched chapter five.
  worldStore.writeSynopsis(projectId, fourth, "贺四过江。");
  await ledgers.degradeMentions(folder, two);
  const stored = worldStore.listChapterSummaries(projectId, { episodeIds: [third] })[0];
  if (!stored) throw new Error("no summary");
  // The revision mark stands second, behind another remark, and must still make chapter three
  // outdated.
  const degradedNote = "缺资料；正文已修订：梗概与出场申报基于修订前版本";
  worldStore.upsertChapterSummary(projectId, { ...stored, summary: { ...stored.summary, degradedNote } });

  const status = createDerivationStatus({ ...ledgers, allowedPaths: { assertSafePath: () => undefined } });
  const { chapters } = await status({ projectPath: folder });
  // After the chapter id, each row reads episodeId, summaryPresent, synopsisStale, stale.
  expect(chapters.map(({ chapterId, ...state }) => [chapterId, Object.values(state)])).toEqual([
    [one, [first, true, false, false]],
    [two, [second, true, true, true]],
    [three, [third, true, true, true]],
    [four, [fourth, false, false, true]],
    [five, [document.episode_outlines?.[4]?.id, false, false, true]],
  ]);
  expect(await status({ projectPath: folder, chapterId: one })).toEqual({ chapters: [chapters[0]] });
  expect(await status({ projectPath: folder, chapterId: "没有的章" })).toEqual({ chapters: [] });
  expect(await status({ projectPath: `${folder}2` })).toEqual({ chapters: [] });
});
