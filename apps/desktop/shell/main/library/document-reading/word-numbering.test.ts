/*
 * Feeds hand-written pieces of numbering and style XML to `createWordNumbering` and compares the
 * prefixes that come back. The function it returns keeps its counts from call to call, so the
 * order of the paragraphs within a test is part of what is tested.
 */
import { expect, it } from "vitest";
import { createWordNumbering } from "./word-numbering";

const level = (at: number, format: string, text: string) =>
  `<w:lvl w:ilvl="${at}" w:tplc="0"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`;
const numbering = `<w:abstractNum w:abstractNumId="3">${level(0, "chineseCountingThousand", "第%1卷")}${level(1, "decimal", "第%1-%2章")}${level(2, "decimal", "%3.")}</w:abstractNum>
  <w:num w:numId="7"><w:abstractNumId w:val="3"/></w:num>`;
const list = (at: number) => `<w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="7"/></w:numPr>`;
const styles = `<w:style w:type="paragraph" w:styleId="1"><w:name w:val="heading 1"/><w:pPr>${list(0)}</w:pPr></w:style>
  <w:style w:type="paragraph" w:styleId="a"><w:basedOn w:val="1"/></w:style>`;

it("writes the numbers that Word counts by itself", () => {
  const numberOf = createWordNumbering(numbering, styles);
  const style = (id: string) => `<w:pPr><w:pStyle w:val="${id}"/></w:pPr>`;
  const own = (at: number) => `<w:pPr>${list(at)}</w:pPr>`;
  // No style "b" is in the XML, so it gets nothing and moves no count. The second volume cuts off
  // the count of chapters, which is why the last chapter is 1 again.
  expect([style("1"), own(1), own(2), style("b"), own(1), style("a"), own(1)].map(numberOf)).toEqual([
    "第一卷 ",
    "第一-1章 ",
    "1. ",
    "",
    "第一-2章 ",
    "第二卷 ",
    "第二-1章 ",
  ]);
  // Two volumes are counted already, so place 8 here is volume 10 and place 107 is volume 109. The
  // places picked are those where a zero or a leading 一 has to go or stay.
  const volumes = Array.from({ length: 110 }, () => numberOf(style("1")));
  expect([8, 9, 18, 98, 107].map((at) => volumes[at - 1])).toEqual([
    "第十卷 ",
    "第十一卷 ",
    "第二十卷 ",
    "第一百卷 ",
    "第一百零九卷 ",
  ]);
  expect(createWordNumbering("", "")(own(0))).toBe("");
});

it("writes every count as the author sees it, but for those that a list has anyway", () => {
  const formats = [
    ["decimal", "%1."],
    ["chineseCounting", "%1、"],
    ["lowerLetter", "(%1)"],
    ["upperRoman", "%1."],
    ["decimalEnclosedCircleChinese", "%1"],
  ] as const;
  const lists = formats.map(
    ([format, text], at) => `<w:abstractNum w:abstractNumId="${at}">${level(0, format, text)}</w:abstractNum>
      <w:num w:numId="${at}"><w:abstractNumId w:val="${at}"/></w:num>`,
  );
  const inList = (id: number) => `<w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="${id}"/></w:numPr></w:pPr>`;
  const countsOf = (areListsKept: boolean) => {
    const numberOf = createWordNumbering(lists.join(""), "", areListsKept);
    return formats.map((_, id) => [1, 2, 3, 4].map(() => numberOf(inList(id))).at(-1));
  };
  // With lists kept, "%1." gives nothing. Behind "、" comes no space, behind the others one.
  expect(countsOf(true)).toEqual(["", "四、", "(d) ", "IV. ", "④ "]);
  expect(countsOf(false)[0]).toBe("4. ");
});

it("counts anew where the author says so, and leaves bullets to their lists", () => {
  // Lists 7 and 8 share an abstract list and so one count: 8 sets it to 1 once and goes on to 2,
  // and 7 then writes 3.
  const again = `<w:num w:numId="8"><w:abstractNumId w:val="3"/><w:lvlOverride w:ilvl="1"><w:startOverride w:val="1"/></w:lvlOverride></w:num>`;
  const bullets = `<w:abstractNum w:abstractNumId="4">${level(0, "bullet", "l")}${level(1, "bullet", "o")}</w:abstractNum><w:num w:numId="9"><w:abstractNumId w:val="4"/></w:num>`;
  const numberOf = createWordNumbering(`${bullets}${numbering}${again}`, "");
  const inList = (id: number) => `<w:pPr>${list(1).replace('w:numId w:val="7"', `w:numId w:val="${id}"`)}</w:pPr>`;
  expect([7, 7, 8, 8, 7, 9].map((id) => numberOf(inList(id)))).toEqual([
    "第一-1章 ",
    "第一-2章 ",
    "第一-1章 ",
    "第一-2章 ",
    "第一-3章 ",
    "",
  ]);
});
