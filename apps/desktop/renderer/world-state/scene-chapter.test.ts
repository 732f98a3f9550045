/*
 * Follows scenes through episodes and outlines to their chapters, with one small story whose nodes
 * each stand for a different outcome.
 */
import { expect, it } from "vitest";
import type { ChapterRecord } from "../store/chapter-files/chapter-record";
import { makeSceneJumpResolver } from "./scene-chapter";

/**
 * An empty `contentFile` makes a chapter without a manuscript.
 */
const chapter = (sortOrder: number, contentFile = `chapters/${sortOrder}.md`) =>
  ({
    id: `c${sortOrder}`,
    episodeId: `e${sortOrder}`,
    title: "",
    sortOrder,
    sections: [{ id: "s", sortOrder: 0, contentFile }],
  }) as ChapterRecord;
/**
 * "wide" is told in e5 and e3, and the lower index wins. "unnumbered" has an outline without an
 * index, so its chapter number 1 decides. "empty" leads to chapter 5, which has no manuscript.
 */
const nodes = [
  { id: "wide", episodeId: "e5", presentationSpans: [{ episodeId: "e3" }], presentationOrder: { chapter: 1 } },
  { id: "unnumbered", episodeId: "gone", presentationOrder: { chapter: 1 } },
  { id: "empty", episodeId: "e5" },
  { id: "parked" },
];
const story = {
  sceneGraph: { nodes, lines: [], edges: [] },
  episodeOutlines: [{ id: "e3", index: 3 }, { id: "e5", index: 5 }, { id: "gone" }],
  chapters: [chapter(1), chapter(3), chapter(5, "")],
};

it("leads from a scene to the first chapter that tells it and has a manuscript", () => {
  const resolve = makeSceneJumpResolver(story);
  const led = ["wide", "unnumbered", "empty", "parked", "unknown"].map((id) => resolve(id)?.chapter.id);
  expect(led).toEqual(["c3", "c1", undefined, undefined, undefined]);
  // A graph with nothing but nodes is not accepted.
  expect(makeSceneJumpResolver({ ...story, sceneGraph: { nodes } })("wide")).toBeNull();
  // Without outlines no episode has a number, so "wide" falls back to chapter 1.
  expect(makeSceneJumpResolver({ ...story, episodeOutlines: null })("wide")?.chapter.id).toBe("c1");
});
