/*
 * Checks the lines on missing setting cards for a chapter with many gaps, one without scenes and
 * one without gaps.
 */
import { sceneGraphSchema } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { formatChapterCoverageGaps } from "./coverage-gaps";

const scene = (id: string, episodeId: string, assetRefs: string[] = []) => ({
  id,
  episodeId,
  assetRefs,
  storyTime: 0,
  presentationOrder: { chapter: 0, pos: 0 },
});
const missing = ["a", "b", "c", "d", "e", "f", "g"];
/**
 * `s1` lacks seven cards and has `card-1`; the gap of `s2` belongs to another chapter and must not
 * be counted.
 */
const graph = sceneGraphSchema.parse({
  nodes: [scene("s1", "ep-1", [...missing, "card-1"]), scene("s2", "ep-2", ["elsewhere"]), scene("s3", "ep-3")],
});
/**
 * The null entries here and in the outline must be skipped without an error.
 */
const cards = [{ id: "card-1" }, null];
const outline = { character_progressions: [{ characterId: "贺四" }, { characterId: "card-1" }, null] };
const characterLine = "· 本章集纲为人物「贺四」排了进展，但没有对应角色卡——建基础卡或修引用（asset_cards_update）。";

it("names the cards that the chapter lacks, the first five of many", () => {
  const lines = formatChapterCoverageGaps(graph, cards, "ep-1", outline).split("\n");
  expect(lines).toEqual([
    "",
    "本章设定缺口（warning 附注）：",
    "· 场景「s1」引用的设定卡「a」不存在，需要补建这张卡或修正引用。",
    ...Array.from({ length: 4 }, () => expect.any(String)),
    "· ……等共 7 条缺口（此处列前 5 条）",
    characterLine,
  ]);
  // `ep-9` has no scenes, yet its outline still yields the character line.
  expect(formatChapterCoverageGaps(undefined, cards, "ep-9", outline).split("\n").at(-1)).toBe(characterLine);
  expect(formatChapterCoverageGaps(graph, cards, "ep-3", undefined)).toBe("");
});
