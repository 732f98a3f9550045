/*
 * Checks two questions about chapters: which one a scene belongs to, and whether a chapter has
 * prose on disk. The first uses plain data, the second real files in a temporary folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Chapter, episodeOutlinesSchema, sceneGraphSchema } from "@tessary/shared-contracts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { logger } from "../runs/logger";
import { chapterProseLanded, groupScenesByChapter } from "./scene-chapters";

/**
 * Each file becomes one section, in the given order; without files the chapter has no sections.
 */
const chapter = (id: string, ...files: string[]): Chapter => ({
  id,
  title: id,
  sort_order: 0,
  sections: files.map((content_file, at) => ({ id: `${id}-${at}`, sort_order: at, content_file })),
});

it("gives a scene the chapter of its first episode that has one, and else the planned episode", () => {
  const episodes = episodeOutlinesSchema.parse([0, 1, 2, 3].map((index) => ({ id: `e${index}`, index, title: "集" })));
  const chapterOf = new Map([1, 2].map((number) => [`e${number}`, `c${number}`]));
  const scene = (id: string, episodeId: string, ...spans: string[]) => ({
    id,
    episodeId,
    storyTime: 0,
    presentationOrder: { chapter: 0, pos: 0 },
    ...(spans.length > 0 && { presentationSpans: spans.map((span) => ({ episodeId: span, pos: 0 })) }),
  });
  const graph = sceneGraphSchema.parse({
    nodes: [scene("plain", "e1"), scene("spread", "e1", "e2", "e0"), scene("unwritten", "e3"), scene("lost", "e9")],
  });
  // "spread" goes by its spans and not by its own e1. In book order e0 comes first but has no
  // chapter, so e2 gives c2. "unwritten" falls back to its outline e3; "lost" has no outline and
  // "gone" no scene.
  expect(groupScenesByChapter(graph, ["spread", "plain", "unwritten", "lost", "gone"], episodes, chapterOf)).toEqual({
    chapterMap: { spread: "c2", plain: "c1", unwritten: "e3" },
    unmappedSceneIds: ["lost", "gone"],
  });
});

let home: string;
let project: string;
beforeAll(() => {
  // The unreadable folder and the path outside would otherwise log warnings.
  logger.level = "silent";
  home = mkdtempSync(join(tmpdir(), "batch-chapters-"));
  project = join(home, "书");
  mkdirSync(join(project, "folder.md"), { recursive: true });
});
afterAll(() => rmSync(home, { recursive: true }));

/**
 * About 9000 bytes of notes, far more than the 1024 that are sampled, so the end of the block is
 * found only by reading the whole file.
 */
const longNotes = `---\norder: 1\nnotes: ${"记".repeat(3000)}\n---\n`;

it.each([
  ["prose", "---\norder: 1\n---\n\n# 第一章\n\n灯灭了。\n", true],
  ["prose behind long notes", `${longNotes}\n灯灭了。`, true],
  ["prose behind a scene break", "---\n灯灭了。", true],
  ["nothing", "", false],
  ["a heading", "---\norder: 1\n---\n\n# 第一章\n\n　\n", false],
  ["long notes alone", `${longNotes}# 第一章\n`, false],
])("a chapter file with %s", (_, text, isLanded) => {
  writeFileSync(join(project, "a.md"), text);
  // The missing file and the folder come first: neither may keep the third section from being
  // looked at.
  expect(chapterProseLanded(project, [chapter("c", "missing.md", "folder.md", "a.md")], "c")).toBe(isLanded);
});

it("has no prose without a file of its own in the project", () => {
  // It holds real prose, so only its place outside the project can make the answer false.
  writeFileSync(join(home, "outside.md"), "灯灭了。");
  const chapters = [chapter("empty"), chapter("outside", "../outside.md")];
  for (const id of ["empty", "outside", "unknown"]) expect(chapterProseLanded(project, chapters, id)).toBe(false);
});
