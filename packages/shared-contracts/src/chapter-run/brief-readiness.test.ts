/*
 * Checks which missing thing is reported first before a chapter can be written, and which empty
 * lists a brief may hold. One small scene graph serves the rows that need scenes.
 */
import { expect, test } from "vitest";
import { sceneGraphSchema } from "../scene-graph/scene-records";
import { computeReadiness } from "./brief-readiness";
import { type BriefReadiness, type ChapterBrief, chapterBriefSchema } from "./chapter-brief";

const place = { storyTime: 0, presentationOrder: { chapter: 0, pos: 0 } };
/**
 * `s2` belongs to `e1` but is also shown in `e2`, which has no scene of its own. That span is
 * enough to make `e2` ready.
 */
const graph = sceneGraphSchema.parse({
  nodes: [
    { id: "s1", episodeId: "e1", ...place },
    { id: "s2", episodeId: "e1", ...place, presentationSpans: [{ episodeId: "e2", pos: 0 }] },
  ],
});
const emptyGraph = sceneGraphSchema.parse({});

// Rows that lack several things fix the order of the checks: plot, then settings, then a goal that
// is not blank, then scenes for the episode.
test.each<[BriefReadiness, ChapterBrief, typeof graph | undefined, string, boolean]>([
  ["needs_plot", {}, undefined, "", false],
  ["needs_plot", { goal: "复仇" }, emptyGraph, "e1", true],
  ["needs_world_anchor", {}, graph, "e1", false],
  ["needs_world_context", { goal: "  " }, graph, "e1", true],
  ["needs_chapter_brief", { goal: "复仇" }, graph, "e9", true],
  ["needs_chapter_brief", { goal: "复仇" }, graph, "", true],
  ["ready", { goal: "复仇" }, graph, "e2", true],
])("the first missing thing is %s", (readiness, brief, sceneGraph, episodeId, settingsPresent) => {
  expect(computeReadiness(brief, sceneGraph, episodeId, settingsPresent)).toBe(readiness);
});

test("an empty list is refused, except where it says that nobody develops", () => {
  const accepts = (brief: unknown) => chapterBriefSchema.safeParse(brief).success;
  // An unknown field such as `retired` does not make a brief invalid.
  expect(accepts({ characterProgressions: [], retired: 1 })).toBe(true);
  for (const field of ["gap_whitelist", "manipulationDirectives", "recompileHints"]) {
    expect(accepts({ [field]: [] }), field).toBe(false);
  }
});
