/*
 * Reads documents of older shapes through readDocument and checks the present shape that comes
 * out, along with the reported damage. The cases that upgrade something append their fields to a
 * common head. The last table passes its texts without that head, because they hold no project
 * document.
 */
import { expect, it } from "vitest";
import { readDocument } from "./read-document";

/**
 * The genre is filled while logline, synopsis and theme are missing, so the cases show both a text
 * that is kept and texts that are filled in.
 */
const meta = `
meta:
  id: 0f8fad5b
  name: 长夜
  type: novel
  version: 3
  genre: 武侠
  created_at: 2024-05-01 10:20:30.5
  updated_at: 2024-05-01 10:20:30.123456+00:00
storyboard: { shots: [] }
`;

function read(text: string) {
  const reading = readDocument(meta + text);
  // A refusal or an empty result fails here with its content, before any expectation could hide
  // the reason.
  if (!reading || !("document" in reading)) throw new Error(JSON.stringify(reading));
  return reading;
}

it("reads a document of the first version", () => {
  const { document, damage } = read(`
outline:
  logline: 一把断剑
  genre: 玄幻
  central_conflict: 复仇
  acts:
    - { title: 起, summary: 开端, turning_point: 相遇 }
    - { title: 承 }
    - { summary: "" }
novel:
  chapters:
    - { id: c1, title: 雨, sort_order: 0, content_file: chapters/001.md, word_count: 1200, act_id: a1, generated_at: 2024-05-01 10:20:30 }
assets:
  characters:
    - { id: h1, name: 沈砚, appearance: 瘦, personality: 冷 }
    - { name: 林晚 }
scene_graph:
  lines:
    - { id: l1, name: 主线, kind: main, visibility: public }
  edges:
    - { id: e1, source: s1, target: s2, type: TEMPORAL }
`);
  // The act without texts and the TEMPORAL edge disappear, yet neither counts as damage.
  expect(damage).toBeUndefined();
  // The first act gives "起：开端", the second has a title alone, and the empty third adds no line.
  // Six decimals of a second are cut to three.
  expect(document.meta).toMatchObject({
    logline: "一把断剑",
    genre: "武侠",
    synopsis: "起：开端\n承",
    created_at: "2024-05-01T10:20:30.500Z",
    updated_at: "2024-05-01T10:20:30.123Z",
  });
  // The second act has no turning point, so its title stands in; the third has neither and drops
  // out.
  expect(document.outline_v2).toMatchObject({
    central_conflict: "复仇",
    major_turning_points: [
      { type: "core-anchor", label: "相遇" },
      { type: "core-anchor", label: "承" },
    ],
  });
  expect(document.novel?.chapters[0]).toMatchObject({
    generated_at: "2024-05-01T10:20:30Z",
    sections: [{ id: "c1_s1", sort_order: 0, content_file: "chapters/001.md", word_count: 1200 }],
  });
  // The second character has no id and gets one from its place in the list, counted from 0.
  expect(document.asset_cards).toMatchObject([
    { id: "h1", type: "character", name: "沈砚", summary: "瘦；冷" },
    { id: "imported_char_1", name: "林晚" },
  ]);
  expect(document.assets?.characters).toMatchObject([{ id: "h1" }, { id: "imported_char_1" }]);
  expect(document.scene_graph?.lines[0]?.visibility).toEqual({ status: "open" });
  expect(document.scene_graph?.edges).toEqual([]);
});

it("reads an outline that still held the story's texts and curves", () => {
  const { document } = read(`
outline_v2:
  theme: 代价
  synopsis: 少年寻剑
  growth_curve: 由冷转暖
  pacing_curve_text: 三张一弛
  arc_design_notes: 已有的笔记
  major_turning_points: [断剑, "", null]
`);
  expect(document.meta).toMatchObject({ theme: "代价", synopsis: "少年寻剑" });
  // The existing notes win over growth_curve, while the missing pacing notes are filled from the
  // old curve text.
  expect(document.outline_v2).toMatchObject({
    arc_design_notes: "已有的笔记",
    pacing_design_notes: "三张一弛",
    major_turning_points: [{ type: "core-anchor", label: "断剑" }],
  });
});

it("says which foreshadowing it could not carry over", () => {
  const { document, damage } = read(`
foreshadow_registry:
  items:
    - { id: f1, title: 断剑, content: 剑柄刻字 }
    - { id: f2, title: 无名信 }
`);
  // The second item lacks its content, so one of two is carried over and the message counts 1.
  expect(document.promise_registry?.promises.map(({ id }) => id)).toEqual(["f1"]);
  expect(damage).toContain("1 条");
});

it.each([
  ["an empty text", "", undefined],
  ["a single word", "draft", undefined],
  ["a list", "- a", { isReadable: true }],
  ["the file of another program", "name: web\nversion: 3\nmeta: {}\n", { isReadable: true }],
  ["a text that breaks in its first line", '"', { isReadable: false }],
])("refuses %s, or finds no document in it", (_case, text, refusal) => {
  const reading = readDocument(text);
  // The refusal is matched as any string, so its wording may change freely.
  if (refusal) expect(reading).toMatchObject({ ...refusal, refusal: expect.any(String) });
  else expect(reading).toBeUndefined();
});
