// @vitest-environment jsdom
import { createDocument, getSchema } from "@tiptap/core";
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { editorHtml } from "../markdown/editor-markdown";
import { documentToMarkdown } from "../rich-text/document-markdown";
import { textKit } from "../rich-text/editor-kit";
import { KEEP_WHITE_SPACE } from "../rich-text/read-markdown";
import { readWrittenFile } from "./written-file";

const schema = getSchema(textKit);
/** Markdown as an editor gives it back that nobody has typed in. */
const writtenBack = (markdown: string) =>
  documentToMarkdown(createDocument(editorHtml(markdown), schema, KEEP_WHITE_SPACE));

/** What the file holds after an editor that shows it has changed its text. */
function edit(text: string, change: (shown: string) => string): string {
  // Plays a whole session: the file is read, its body goes through the editor once untouched, and
  // the changed text goes through it again before it is reported. The untouched report is what
  // withBody compares with.
  const file = readWrittenFile(text);
  const unedited = writtenBack(file.body);
  return file.withBody(writtenBack(change(unedited)), () => unedited);
}
const addLine = (text: string) => edit(text, (shown) => `${shown}\n\n新的一段。`);

const MARKER = "<!-- mat-chapter index=1 -->\n";

describe("a change leaves everything else of the file as it was", () => {
  test.each([
    ["blank lines around the text", "\n\n他走了。\n\n门开着。\n"],
    ["front matter", "---\norder: 1\n---\n\n# 一\n\n他走了。\n"],
    ["other marks for emphasis and lists", "_他_走了。\n\n* 甲\n* 乙\n\n门__开着__。\n"],
    ["underlined headings and closing marks", "第一章\n===\n\n## 二 ##\n\n门开着。\n"],
    ["escapes and entities", "1\\) 甲 \\! &amp; 乙\n\n门开着。\n"],
    [
      "markers, also before lines that the editor writes otherwise",
      `${MARKER}第一章\n===\n\n${MARKER}* 甲\n\n门开着。\n`,
    ],
  ])("%s", (_case, text) => {
    // The new paragraph comes behind the last line with text, and the blank end of the file
    // follows it. A text that ends in "门开着。\n" then ends in "门开着。\n\n新的一段。\n".
    expect(addLine(text)).toBe(`${text.trimEnd()}\n\n新的一段。${/\s*$/.exec(text)?.[0]}`);
    expect(edit(text, (shown) => shown)).toBe(text);
  });

  test("also when it is in the middle of what the editor writes otherwise", () => {
    // Only the second item changes, so the emphasis and the list marks on both sides of it must
    // come back as they were.
    const change = (shown: string) => shown.replace("乙", "乙二");
    expect(edit("_他_\n\n灯\n\n* 甲\n* 乙\n\n门\n\n_她_\n", change)).toBe("_他_\n\n灯\n\n* 甲\n* 乙二\n\n门\n\n_她_\n");
  });
});

test("a marker goes with the line that followed it, and with nothing else", () => {
  const text = `甲\n\n${MARKER}乙[一]\n\n${MARKER}丙\n`;
  expect(edit(text, (shown) => `新\n\n${shown}`)).toBe(`新\n\n${text}`);
  expect(edit(text, (shown) => shown.replace("乙[一]\n\n", ""))).toBe(`甲\n\n${MARKER}丙\n`);
  // A marker at the very end has no line behind it. It stays, as the front matter does, even when
  // the whole text is deleted.
  expect(edit(`---\na: b\n---\n甲\n${MARKER}`, () => "")).toBe(`---\na: b\n---\n${MARKER}`);
});

test("the file reads as the editor does, whatever was changed", () => {
  // The blank line stands three times among fourteen choices, so that paragraph breaks and runs of
  // blank lines come up often.
  const line = fc.constantFrom(
    "他走了。",
    "_她_回头",
    "* 甲",
    "* 乙",
    "- 丙",
    "1. 丁",
    "2. 戊",
    "题\n===",
    "> 引",
    "",
    "",
    "",
    "　　门",
    "* * *",
  );
  const text = fc.array(line, { minLength: 1, maxLength: 9 }).map((lines) => lines.join("\n"));
  fc.assert(
    fc.property(text, fc.nat(), fc.nat(3), line, (source, place, removed, added) => {
      let reported = "";
      const result = edit(source, (shown) => {
        const lines = shown.split("\n");
        // The remainder brings any number into the range from 0 to the number of lines, where the
        // highest value appends. With 4 lines and a place of 13, 13 % 5 gives 3, and the change
        // begins before the fourth line.
        lines.splice(place % (lines.length + 1), removed, added);
        reported = writtenBack(lines.join("\n"));
        return lines.join("\n");
      });
      // Two lists side by side come back as one, so a text may read in one more way than the editor reported.
      expect([reported, writtenBack(reported)]).toContain(writtenBack(result));
    }),
    { numRuns: 100 },
  );
});
