/*
 * Checks how stored canon entries become labelled fields, and how they are grouped and sorted.
 * Payloads are deliberately incomplete or of the wrong type, because the reader has to leave such
 * parts out and not throw. Labels run through the real Chinese translations, so a changed wording
 * there changes the expected texts here.
 */
import type { DeconCanonEntry } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { translate } from "../../locales/translate";
import { byDomain, canonEntryFields } from "./canon-fields";

/**
 * Only chapter 0 has a label of its own; other chapters fall back to their number.
 */
const fields = (domain: string, payload: Record<string, unknown>) =>
  canonEntryFields(domain, payload, { 0: "第 1 章" }, (key, values) => translate("zh-CN", key, values));

// A blank `statement` gives way to `summary`. A pair without `to` yields nothing at all, not even
// its evidence, and an unknown domain yields an empty list.
it.each([
  ["world", { summary: " 海港城邦 " }, [{ label: "概括", text: "海港城邦" }]],
  ["rule", { statement: " ", summary: "夜禁" }, [{ label: "规则表述", text: "夜禁" }]],
  [
    "relationship",
    { pair: { from: "甲", to: "乙", kind: "师徒", evidence: { edgeCount: 3 } } },
    [
      { label: "关系", text: "甲 → 乙·师徒" },
      { label: "证据", text: "3 处证据边" },
    ],
  ],
  ["relationship", { pair: { from: "甲", evidence: { edgeCount: 3 } } }, []],
  ["tone", { baseline: 7, summary: null }, []],
  ["timeline", { consistency: "unheard of", events: "none" }, []],
  ["weather", { summary: "雾" }, []],
])("%s %j", (domain, payload, expected) => {
  expect(fields(domain, payload)).toEqual(expected);
});

it("shows twenty events of the whole book, and counts them all", () => {
  const events = Array.from({ length: 200 }, (_, chapterIndex) => ({ chapterIndex, storyTimeLabel: "第三夜" }));
  // The first event lacks a time and the last one a chapter. Both ends are among the twenty
  // picked, so the last is dropped and 19 items remain.
  const strange = [{ chapterIndex: 0, what: "船沉了" }, ...events.slice(1, -1), { storyTimeLabel: "?" }];
  const [consistency, list] = fields("timeline", { consistency: "conflict", events: strange });
  expect(consistency).toEqual({ label: "时间线", text: "真矛盾" });
  // `notShown` is 200 - 20 = 180; the dropped event does not change it.
  expect(list).toMatchObject({ label: "事件（200）", notShown: 180, items: { length: 19 } });
  expect(list && "items" in list && [list.items[0], list.items.at(-1)]).toEqual([
    { text: "第 1 章·时间不明·船沉了" },
    { text: "材料第 189 章·第三夜" },
  ]);
});

it("lists the most frequent people first", () => {
  const provenance = { source: "decon", materialId: "mat-000000000001", bookTitle: null } as const;
  const entry = (name: string, total: number): DeconCanonEntry => ({
    jobId: "",
    domain: "character",
    name,
    anchors: [],
    provenance,
    payload: { evidence: "inferred", mentions: { total } },
  });
  const [characters] = byDomain([entry("丁", 1), entry("陆清商", 90), entry("甲", 2)]);
  expect(characters?.entries.map(({ name }) => name)).toEqual(["陆清商", "甲", "丁"]);
});

it("tells a character by the portrait, or by the entry itself where there is none", () => {
  // Of the three traits, the second has no name and the third is no record, so one is left.
  const told = {
    identity: "守灯人",
    traits: [{ name: "沉静", mutability: "immutable", note: "越急越慢" }, { mutability: "evolvable" }, "执拗"],
  };
  const about = { aliases: ["沈哥儿", "", 3, "守灯的"], mentions: { total: 12 }, portraitDegraded: true };
  const expected = [
    { label: "身份", text: "守灯人" },
    { label: "特质", items: [{ text: "沉静", badge: "核心不变", note: "越急越慢" }], notShown: 0 },
    { label: "别名", text: "沈哥儿、守灯的" },
    { label: "出场章数", text: "12" },
    { remark: "画像降级（摘录不足）" },
  ];
  expect(fields("character", { ...about, ...told })).toEqual(expected);
  // The portrait's identity wins over the entry's own "别人", while aliases, mentions and the remark
  // still come from the entry.
  expect(fields("character", { ...about, portrait: told, identity: "别人" })).toEqual(expected);
});
