/*
 * Checks how setting documents are created, edited and refused through applySettingMdActions, and
 * which proposals the schemas let through. Expected texts are mostly written out in full, because
 * blank lines and line ends are part of what is promised. The refusals also pin the start of the
 * reason and the index of the failed action.
 */
import { expect, test } from "vitest";
import {
  applySettingMdActions,
  quotePreview,
  type SettingMdAction,
  settingMdActionSchema,
  settingMdUpdateRequestSchema,
} from "./document-actions";

/**
 * The line feed and trailing space in the title and the apostrophe in a tag are there to be
 * cleaned or escaped.
 */
const create: SettingMdAction = {
  op: "create_file",
  title: "灵力\n体系 ",
  content: "人人皆有灵根。",
  tags: ["设定", "it's"],
};
const created = `---
id: 'power'
tags: ['设定', 'it''s']
source: 'agent'
---
# 灵力 体系

人人皆有灵根。`;

test("a document is created and edited in one list", () => {
  // Each quote relies on the step before. The inserted section arrives with carriage returns, yet
  // the next quote finds it with plain line feeds.
  const actions: SettingMdAction[] = [
    create,
    { op: "insert_after", anchor: { quote: "# 灵力 体系\n" }, insertion: "\n## 境界\r\n\r\n炼气。\n" },
    { op: "replace_span", anchor: { quote: "## 境界\n\n炼气" }, replacement: "筑基" },
    { op: "remove_span", anchor: { quote: "人人皆有灵根。\n\n" } },
    { op: "update_meta", type: "power" },
  ];
  expect(applySettingMdActions(undefined, actions.slice(0, 1), { settingId: "power" })).toEqual({
    ok: true,
    content: created,
    appliedCount: 1,
  });
  // A file with nothing but white space counts as absent, so create_file may fill it.
  expect(applySettingMdActions(" \r\n", actions, { settingId: "power" })).toEqual({
    ok: true,
    content: `---
id: 'power'
tags: ['设定', 'it''s']
source: 'agent'
type: 'power'
---
# 灵力 体系

筑基。
`,
    appliedCount: 5,
  });
});

test.each([
  [
    "## 行船",
    "## 渡口\n\n三更封渡。",
    "## 行船\n\n逆水。\n\n### 船工\n\n都姓秦。\n\n## 渡口\n\n三更封渡。\n\n## 灯税\n\n一灯一文。",
  ],
  ["逆水。", "\n### 船票\n", "## 行船\n\n逆水。\n\n### 船票\n\n### 船工\n\n都姓秦。\n\n## 灯税\n\n一灯一文。"],
  ["## 灯税", "## 渡口", "## 行船\n\n逆水。\n\n### 船工\n\n都姓秦。\n\n## 灯税\n\n一灯一文。\n\n## 渡口\n"],
  ["逆水。", "风大不开。", "## 行船\n\n逆水。风大不开。\n\n### 船工\n\n都姓秦。\n\n## 灯税\n\n一灯一文。"],
])("behind %s comes %j, and every section keeps its text", (quote, insertion, content) => {
  // The new level two section passes 船工 and stops before 灯税, the level three one stops before 船工,
  // and one behind the last section goes to the end. Plain text lands right at the quote.
  const before = "## 行船\n\n逆水。\n\n### 船工\n\n都姓秦。\n\n## 灯税\n\n一灯一文。";
  const result = applySettingMdActions(before, [{ op: "insert_after", anchor: { quote }, insertion }]);
  expect(result).toMatchObject({ content });
});

test("a title of its own is kept, however the text was saved", () => {
  // The byte order mark has to go before the title is looked for, or the heading would not stand
  // at the start of its line and a second one would be added.
  const result = applySettingMdActions(undefined, [{ ...create, content: "\uFEFF# 灵根\r\n正文" }]);
  expect(result).toMatchObject({ content: expect.stringMatching(/---\n# 灵根\n正文$/) });
});

test.each<[string, string | undefined, SettingMdAction, RegExp]>([
  ["a second document", created, create, /^create_file requires the doc to NOT exist yet/],
  ["a missing document", undefined, { op: "update_meta", tags: [] }, /^update_meta requires an existing doc/],
  [
    "a quote that changed",
    created,
    { op: "remove_span", anchor: { quote: "人人皆有  灵根" } },
    /^span anchor "人人皆有 灵根" not found in the doc/,
  ],
  [
    "a quote that stands twice",
    "雪。雪。",
    { op: "remove_span", anchor: { quote: "雪" } },
    /^span anchor "雪" matches multiple places \(ambiguous\)/,
  ],
])("%s refuses the whole list", (_case, content, refused, reason) => {
  // A harmless edit goes first to show that it is not kept and that the index counts it. Without a
  // document that edit would itself be refused, so it is left out.
  const first: SettingMdAction[] = content === undefined ? [] : [{ op: "update_meta", type: "改过" }];
  // The create behind the refused action is never reached, so the failure reported is that of the
  // refused one.
  expect(applySettingMdActions(content, [...first, refused, create])).toEqual({
    ok: false,
    reason: expect.stringMatching(reason),
    failedIndex: first.length,
    action: refused,
  });
});

test("context alone tells equal spans apart, wherever they stand", () => {
  const replace = (content: string, prefix?: string) =>
    applySettingMdActions(content, [{ op: "replace_span", anchor: { quote: "雪", prefix }, replacement: "雨" }]);
  expect(replace("小雪，大雪。", "大")).toMatchObject({ content: "小雪，大雨。" });
  // Both places share the words 初冬的 and lie over 500 characters apart, so only the last character
  // of the prefix decides.
  const farApart = `初冬的小雪，${"夜".repeat(500)}初冬的大雪。`;
  expect(replace(farApart, "初冬的大")).toMatchObject({ content: farApart.replace("大雪", "大雨") });
  expect(replace(farApart)).toMatchObject({ ok: false, reason: expect.stringContaining("ambiguous") });
});

test("a long quote is shown by its beginning", () => {
  // White space shrinks first: 雪, one space and 28 characters make exactly 30, which is not cut.
  expect(quotePreview(` 雪\n\n${"落".repeat(28)} `)).toBe(`雪 ${"落".repeat(28)}`);
  expect(quotePreview("落".repeat(40))).toBe(`${"落".repeat(30)}…`);
  // Each emoji takes two units, so a cut at 30 would split the fifteenth; the preview stops at 29
  // instead.
  expect(quotePreview(`雪${"😀".repeat(20)}`)).toBe(`雪${"😀".repeat(14)}…`);
});

test("proposals are checked before they are applied", () => {
  const message = "update_meta: provide at least one of type / tags / linked_entities";
  expect(settingMdActionSchema.safeParse({ op: "update_meta" }).error?.issues).toMatchObject([
    { message, path: ["op"] },
  ]);
  // An empty list of tags is still a value and passes, while the unknown id is stripped.
  expect(settingMdActionSchema.parse({ op: "update_meta", tags: [], id: "x" })).toEqual({
    op: "update_meta",
    tags: [],
  });
  expect(settingMdUpdateRequestSchema.safeParse({ actions: [] }).success).toBe(false);
});
