// @vitest-environment jsdom
import { expect, test } from "vitest";
import { extractHeadings } from "./extract-headings";
import { headingAt, revealInEditor } from "./file-places";
import { needsSourceMode } from "./needs-source-mode";

const MARKER = "<!-- mat-chapter index=1 -->";
const FILE = `---\norder: 1\n---\n\n# 一\n\n${MARKER}\n他仿佛走了。\n仿佛没有。\n\n\`\`\`\n# code\n\`\`\`\n\n二\n===\n\n- **仿佛**在\n\n## 三\n`;
/**
 * Counts from 1 as a reveal does, and gives 0 for a text that isn't found.
 */
const lineOf = (text: string) => FILE.split("\n").findIndex((line) => line.includes(text)) + 1;

test("a finding is shown where it stands, however often the word occurs", () => {
  const places = [lineOf("他仿佛"), lineOf("仿佛没有"), lineOf("**仿佛")];
  const requests = places.map((line) => revealInEditor(FILE, { line, column: 1, text: "仿佛" }));
  // The last number counts blocks of the editor, not lines of the file: 一, the two-line paragraph,
  // the code, 二, the list, 三. Hence 2 twice, then 5.
  expect(requests.map(({ text, occurrence, line }) => [text, occurrence, line])).toEqual([
    ["仿佛", 1, 2],
    ["仿佛", 2, 2],
    ["仿佛", 3, 5],
  ]);
  expect(revealInEditor(FILE, { line: lineOf("## 三") })).toEqual({ line: 6, column: 1 });
  // A passage that isn't found is still passed on, so the editor can look for it.
  expect(revealInEditor(FILE, { line: 1, text: "没有这句" })).toMatchObject({ text: "没有这句" });
});

test("whoever goes on behind a scene break at the end does not write in front of it", () => {
  // The asterisks read as nothing, so the column is 1 even at their end.
  expect(revealInEditor("雨。\n\n***", { line: 3, column: 4 })).toEqual({ line: 2, column: 1 });
});

test("the outline lists every line with marks, the jump counts the headings that the editor shows", () => {
  expect(extractHeadings(FILE).map(({ text }) => text)).toEqual(["一", "code", "三"]);
  // `headingAt` takes lines from 0. 三 is number 2 because 二, underlined with "===", counts and "#
  // code" doesn't.
  expect([lineOf("# 一"), lineOf("## 三")].map((line) => headingAt(FILE, line - 1))).toEqual([0, 2]);
  expect(extractHeadings("---\n# 备注\norder: 1\n---\n# 一")).toEqual([{ level: 1, text: "一", line: 4 }]);
  // Seven marks, a missing blank and a missing title each rule a line out, while closing marks
  // stay in the title.
  expect(extractHeadings("####### x\n#x\n#\n### Title ###")).toEqual([{ level: 3, text: "Title ###", line: 3 }]);
});

// Undefined means that the rich-text editor can carry the text. The last row has 3 × 100,001 =
// 300,003 characters, just over the limit of 300,000.
test.each([
  ["paragraphs indented in any way", "他走了。\n\n    她也走了。\n\n\t“灯呢？”\n\n　　门。", undefined],
  ["a number alone among indented paragraphs", "    他走了。\n\n    3\n\n    她也走了。", undefined],
  ["front matter, markers and code", FILE, undefined],
  ["what only looks like marks", "[^_^] 他笑。<林晚>\n\n`<b>` `<!-- a -->`\n\n```\n<table>\n```\n甲<br>乙", undefined],
  ["a picture", "![图](a.png)", "lossy"],
  ["a table", "| 甲 | 乙 |\n| --- | --- |\n| 1 | 2 |", "lossy"],
  ["a comment", "他走了。<!-- 待改 -->", "lossy"],
  ["a tag", "他<b>走</b>了。", "lossy"],
  ["a footnote", "他走了[^1]。\n\n[^1]: 注", "lossy"],
  ["code that is only indented", "如下：\n\n    npm start\n", "lossy"],
  ["a whole novel", "灯。\n".repeat(100_001), "long"],
])("a text with %s", (_what, text, reason) => {
  expect(needsSourceMode(text)).toBe(reason);
});
