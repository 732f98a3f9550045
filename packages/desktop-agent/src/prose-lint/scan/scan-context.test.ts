import { expect, test } from "vitest";
import { computeMaskedRanges } from "./masks";
import { complementRanges } from "./ranges";
import { countableVisibleChars, prepareScanContext } from "./scan-context";
import { isStructuralLine, splitLines } from "./scan-lines";

/** The text with a dot for every unit that is masked. */
function masked(text: string): string {
  let shown = text;
  for (const { start, end } of computeMaskedRanges(text)) {
    // One dot per UTF-16 unit keeps the length, so the offsets of the later ranges still fit the
    // changed text.
    shown = shown.slice(0, start) + shown.slice(start, end).replace(/[^\n]/g, "·") + shown.slice(end);
  }
  return shown;
}

test.each([
  ["front matter", "---\ntitle: a\n...\n正文 `x`", "···\n········\n···\n正文 ···"],
  ["no front matter without its end", "---\ntitle: a\n正文", "---\ntitle: a\n正文"],
  ["a fence, closed by one as long", "````a`\n```\n~~~~\n ````  \n正文", "······\n···\n····\n·······\n正文"],
  ["a fence without an end", "正文\n  ~~~\n甲\n\n乙", "正文\n·····\n·\n\n·"],
  ["no fence that is indented by four", "    ```\n正文", "    ···\n正文"],
  ["code in a line, by the longest run that closes", "甲``a`b``乙`c`丙`", "甲·······乙···丙`"],
  ["links, images and addresses", "看[图](a.png)和![b]()，<mailto:x>乙", "看··········和······，··········乙"],
  ["a bare address up to a blank", "见https://a.cn/b）后 文，xhttps://a", "见················ 文，xhttps://a"],
])("masks %s", (_, text, expected) => {
  expect(masked(text)).toBe(expected);
});

test("a long row of backticks does not hold up the scan", () => {
  // From offset 1 the longest run that finds an equal one behind it, with a unit between them, has
  // 9,999 backticks. The closing run starts at 10,001 and ends at 20,000, which leaves the last
  // backtick without a partner.
  expect(computeMaskedRanges(`a${"`".repeat(20_000)}b`)).toEqual([{ start: 1, end: 20_000 }]);
});

test.each([
  ["## 标题", true],
  ["##标题", false],
  ["> 引文", true],
  ["12) 项目", true],
  ["1234. 项目", false],
  ["　　- 项目", true],
  ["* * *", true],
  ["--", false],
  ["　　　　第十二章 雨夜", true],
  ["第二天，他走了。", false],
])("%j is a structural line: %j", (line, expected) => {
  expect(isStructuralLine(line)).toBe(expected);
});

test("lines end at line feeds alone, and nothing follows the last one", () => {
  expect(splitLines("甲\r\n乙\r丙\n")).toEqual([
    { start: 0, end: 3, text: "甲" },
    { start: 3, end: 7, text: "乙\r丙" },
  ]);
  expect(splitLines("")).toEqual([]);
});

// A masked mark opens nothing, so its closing mark stays narration. 𠮷 takes two units and
// therefore two full stops.
test.each([
  ["他说：「走。」", "他说：。。。。", "。。。「走。」"],
  ["「甲『乙』丙」丁", "。。。。。。。丁", "「甲『乙』丙」。"],
  ["“a”“b”」c", "。。。。。。」c", "“a”“b”。。"],
  ["「未完\n甲」乙", "「未完\n甲」乙", "。。。\n。。。"],
  ["`「`甲」", "`「`甲」", "。。。。。"],
  ["“𠮷”\r\n", "。。。。\r\n", "“𠮷”\r\n"],
])("%j tells narration from speech", (text, narrative, quoted) => {
  const { layers } = prepareScanContext(text, { maskedRanges: computeMaskedRanges(text) });
  expect(layers).toEqual({ all: text, narrative, quoted });
});

test("letters and digits of the prose count, and nothing else", () => {
  const text = "# 标题\n他，a1𠮷。`code`「走」\n- 项目";
  const context = prepareScanContext(text, { maskedRanges: computeMaskedRanges(text) });
  // Counted are 他, a, 1, 𠮷 and 走. The narrative view has a full stop in place of 走, which leaves
  // four.
  expect(countableVisibleChars(context, context.layers.all)).toBe(5);
  expect(countableVisibleChars(context, context.layers.narrative)).toBe(4);
});

test("what lies outside the ranges is cut at the borders asked for", () => {
  const ranges = [
    { start: 2, end: 4 },
    { start: 6, end: 9 },
  ];
  // The ranges are clipped to 3–4 and 6–8, so only the gap between them remains.
  expect(complementRanges(ranges, 3, 8)).toEqual([{ start: 4, end: 6 }]);
  expect(complementRanges(ranges, 0, 10)).toEqual([
    { start: 0, end: 2 },
    { start: 4, end: 6 },
    { start: 9, end: 10 },
  ]);
});
