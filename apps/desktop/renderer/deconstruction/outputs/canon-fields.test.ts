import { expect, it } from "vitest";
import { translate } from "../../locales/translate";
import { canonEntryFields } from "./canon-fields";

const fields = (domain: string, payload: Record<string, unknown>) =>
  canonEntryFields(domain, payload, (key, values) => translate("zh-CN", key, values));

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

it("shows the first twenty events and counts them all", () => {
  const events = Array.from({ length: 23 }, (_, chapterIndex) => ({ chapterIndex, storyTimeLabel: "第三夜" }));
  const strange = [{ storyTimeLabel: "?" }, { chapterIndex: 1 }, ...events.slice(2)];
  expect(fields("timeline", { consistency: "conflict", events: strange })).toEqual([
    { label: "时间线", text: "真矛盾" },
    {
      label: "事件（23）",
      items: [
        { text: "材料第 1 章·未标注" },
        ...events.slice(2, 20).map(({ chapterIndex }) => ({ text: `材料第 ${chapterIndex} 章·第三夜` })),
      ],
      notShown: 3,
    },
  ]);
});

it("tells a character by the portrait, or by the entry itself where there is none", () => {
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
  expect(fields("character", { ...about, portrait: told, identity: "别人" })).toEqual(expected);
});
