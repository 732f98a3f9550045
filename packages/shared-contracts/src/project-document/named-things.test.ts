/*
 * Checks that labels and name lookup count chapters alike: by the numbers in their names if at
 * least one has a number, otherwise by the numbering of the episodes.
 */
import { expect, it } from "vitest";
import { findNamed } from "../text/find-named";
import { chapterLabels, namedEpisodes } from "./named-things";

function book(...chapterIds: string[]) {
  // One episode more than there are chapters, so the last has no chapter of its own and its number
  // must be worked out.
  const episodes = [...chapterIds, "灯"];
  return {
    episode_outlines: episodes.map((_, index) => ({ id: `e${index}`, index, title: `题${index}` })),
    novel: {
      chapters: chapterIds.map((id, sort_order) => ({ id, sort_order })),
      episode_chapters: Object.fromEntries(chapterIds.map((id, index) => [`e${index}`, id])),
    },
  };
}

it.each([
  ["a book with a prologue", book("楔子", "第1章-渡口", "第2章-夜船"), ["楔子", "第1章", "第2章", "第3章"], "e1"],
  ["a book whose files have names alone", book("渡口", "夜船"), ["第1章", "第2章", "第3章"], "e0"],
  ["a chapter before the others", book("第3章", "第1章"), ["第3章", "第1章", "第2章"], "e1"],
])("calls the chapters of %s as its author does", (_name, document, labels, first) => {
  expect([...chapterLabels(document).values()]).toEqual(labels);
  expect(findNamed(namedEpisodes(document), "第一章", { isNumbered: true }).found?.id).toBe(first);
});
