/*
 * Pins down how a name, path, quoted title or chapter number leads to one thing, and what the
 * refusal says when it leads to none or to several. The table runs with numbering on; the people
 * are looked up without it.
 */
import { expect, it } from "vitest";
import { findNamed, type Named, notFoundText } from "./find-named";

const chapter = (id: string, title = id): Named => ({ id, names: [title] });
const NUMBERED = [chapter("序章"), chapter("第01章-雨夜", "雨夜"), chapter("013"), chapter("ch-014"), chapter("后记")];
const DATED = [chapter("2024-03-01"), chapter("2024-03-02"), chapter("2024-03-03")];
/**
 * Both bear "小宋", so that alias alone cannot settle on one of them.
 */
const PEOPLE = [
  { id: "char-1", names: ["宋闻", "宋公子", "小宋"] },
  { id: "char-2", names: ["宋清", "小宋"] },
];

it.each([
  [NUMBERED, "第01章-雨夜", "第01章-雨夜"],
  [NUMBERED, "chapters/第01章-雨夜.md", "第01章-雨夜"],
  [NUMBERED, "雨夜", "第01章-雨夜"],
  [NUMBERED, "第一章", "第01章-雨夜"],
  [NUMBERED, "第一章：雨夜", "第01章-雨夜"],
  [NUMBERED, "1", "第01章-雨夜"],
  [NUMBERED, "第13章", "013"],
  [NUMBERED, "14", "ch-014"],
  [NUMBERED, "《第一章》", "第01章-雨夜"],
  [NUMBERED, "“雨夜”", "第01章-雨夜"],
  [NUMBERED, "Chapter 13", "013"],
  [NUMBERED, "chapter_5", undefined],
  [NUMBERED, "ep-1", undefined],
  // The afterword stands fifth, but whoever writes a chapter 5 does not mean it.
  [NUMBERED, "第5章", undefined],
  [NUMBERED, "第1章-灯灭", undefined],
  [DATED, "第2章", "2024-03-02"],
  [DATED, "第4章", undefined],
])("finds in %j what %s means", (things, meant, id) => {
  // "第1章-灯灭" finds nothing although a chapter 1 exists: a number with a title behind it has to
  // match as a whole name.
  expect(findNamed(things, meant, { isNumbered: true }).found?.id).toBe(id);
});

it("names those that may have been meant", () => {
  const refusal = (meant: string) => notFoundText(meant, findNamed(PEOPLE, meant).nearest);
  expect(findNamed(PEOPLE, "宋公子").found?.id).toBe("char-1");
  expect(refusal("小宋")).toBe(
    "没有找到唯一的「小宋」。相近的有：宋闻（char-1）、宋清（char-2）。请用括号里的 id 再试。",
  );
  // "宋清" shares two of three characters (2/3), "宋闻" only one (1/3), so the order of the list is
  // reversed.
  expect(refusal("宋清儿")).toContain("相近的有：宋清（char-2）、宋闻（char-1）");
  expect(refusal("阿蛮")).toBe("没有找到「阿蛮」。请先查到它准确的名字或 id。");
});
