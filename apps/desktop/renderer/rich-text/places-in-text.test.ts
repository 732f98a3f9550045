// @vitest-environment jsdom
import { Editor } from "@tiptap/core";
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { editorHtml, htmlToMarkdown } from "../markdown/editor-markdown";
import { choosePassage } from "./chosen-passage";
import { computeMatches } from "./compute-matches";
import { textKit } from "./editor-kit";
import { samePassage } from "./equal-passages";
import { KEEP_WHITE_SPACE } from "./read-markdown";
import { replaceInDocument } from "./replace-in-document";
import { resolveRevealRange } from "./reveal-range";
import { buildTextPositionMap, documentRange } from "./text-position-map";

/**
 * Runs the helpers that turn text matches, line numbers and selections into document positions
 * against one real editor, which all but the last test share. Each of these loads its own content
 * first, and `textAt` reads whatever the editor holds at that moment, so it must run before a
 * change is dispatched.
 */
const editor = new Editor({ element: document.createElement("div"), extensions: textKit });
function show(markdown: string) {
  editor.commands.setContent(editorHtml(markdown), { parseOptions: KEEP_WHITE_SPACE });
  return editor.state;
}
const textAt = ({ from, to }: { from: number; to: number }) => editor.state.doc.textBetween(from, to, "\n", "\n");

test("blocks with text are parted by one line end, which stands where the next block opens", () => {
  editor.commands.setContent("<p>ab</p><p></p><p>cd</p>");
  // One position for each character: the empty paragraph opens at 4 and adds no line end of its
  // own, and "cd" begins at 7.
  expect(buildTextPositionMap(editor.state.doc)).toEqual({ text: "ab\ncd", positions: [1, 2, 4, 7, 8] });
});

describe("a place to show", () => {
  // A text that is found wins over the line, and one that is gone leaves the start of the line.
  // Lines outside the document, 0 as well as 9, lead to the last paragraph. Columns count from 1
  // and stop at the paragraph's end, here 9.
  test.each([
    [{ line: 1, text: "cd" }, 7, 9],
    [{ line: 2 }, 5, 5],
    [{ line: 9 }, 7, 7],
    [{ line: 0 }, 7, 7],
    [{ line: 3, column: 99 }, 9, 9],
    [{ line: 3, column: 2 }, 8, 8],
    [{ line: 1, text: "gone" }, 1, 1],
  ])("%j", (request, from, to) => {
    editor.commands.setContent("<p>ab</p><p></p><p>cd</p>");
    expect(resolveRevealRange(editor.state.doc, request)).toEqual({ from, to });
  });

  test("is the passage with the wanted number", () => {
    // List and item each open before their paragraph, so the second passage starts at 9 and not at
    // 7.
    const { doc } = show("灯灭了。\n\n- 灯灭了。\n\n灯灭了。");
    const places = [undefined, 2, 3].map((occurrence) =>
      resolveRevealRange(doc, { line: 1, text: "灯灭", occurrence }),
    );
    expect(places.map((range) => range?.from)).toEqual([1, 9, 17]);
  });
});

test("all matches are replaced in one step that can be taken back, and nothing else changes", () => {
  const pieces = ["林晚", "来了", "**林**晚", "\n\n", "\n", "- ", "# ", "*走*"];
  const text = fc.array(fc.constantFrom(...pieces), { minLength: 1, maxLength: 12 }).map((found) => found.join(""));
  fc.assert(
    fc.property(text, fc.constantFrom("", "林晚秋", "<b>沈</b>"), (markdown, replacement) => {
      const state = show(markdown);
      const before = editor.getHTML();
      const map = buildTextPositionMap(state.doc);
      // "**林**晚" has to match too, though its mark splits the word.
      const ranges = computeMatches(map.text, "林晚", true).map((match) => documentRange(map, match));
      expect(ranges.map(textAt)).toEqual(ranges.map(() => "林晚"));
      const change = replaceInDocument(state, ranges, replacement);
      expect(change.steps.length).toBe(ranges.length > 0 ? 1 : 0);
      editor.view.dispatch(change);
      // An empty replacement can leave a block without text, which the map then skips: "林晚\n来了"
      // becomes "来了", without the line end. Hence both sides drop such line ends before they are
      // compared.
      const expected = map.text
        .replaceAll("林晚", replacement)
        .replace(/\n+/g, "\n")
        .replace(/^\n|\n$/g, "");
      expect(
        buildTextPositionMap(editor.state.doc)
          .text.replace(/\n+/g, "\n")
          .replace(/^\n|\n$/g, ""),
      ).toBe(expected);
      // Without a match there is no step of this test to take back.
      if (ranges.length > 0) editor.commands.undo();
      expect(editor.getHTML()).toBe(before);
    }),
    { numRuns: 60 },
  );
});

test("a selected passage is found in the file by its number, or not at all", () => {
  const sentence = "灯灭了。";
  // The editor shows "灭了。" five times and so does the file, in the same order, so each selection
  // has its counterpart.
  const markdown = `# ${sentence}\n\n　　${sentence}他走了。\n${sentence}\n\n**灯**灭了。\n\n- ${sentence}`;
  show(markdown);
  const whole = buildTextPositionMap(editor.state.doc);
  const found = computeMatches(whole.text, "灭了。", true).map((match) => {
    editor.commands.setTextSelection(documentRange(whole, match));
    const passage = choosePassage(editor.state);
    return passage && samePassage(passage.wholeText, passage.text, passage.offset, markdown)?.from;
  });
  expect(found).toEqual(computeMatches(markdown, "灭了。", true).map(({ start }) => start));
  // The whole sentence stands five times in the editor but four times in the file, where the
  // asterisks break one up. Even the second, which the file does hold, must then yield nothing.
  editor.commands.setTextSelection(
    documentRange(whole, computeMatches(whole.text, sentence, true)[1] ?? { start: 0, end: 0 }),
  );
  const hidden = choosePassage(editor.state);
  expect(hidden && samePassage(hidden.wholeText, hidden.text, hidden.offset, markdown)).toBeUndefined();
  expect(htmlToMarkdown(editor.getHTML())).toBe(markdown);
});

// The dot is no wildcard, matches do not overlap, and starts count in the text as given: "İ" grows
// to two characters in lower case, which would move 9 to 10.
test.each([
  ["a.c abc A.C", "a.c", false, [0, 8]],
  ["a.c abc A.C", "a.c", true, [0]],
  ["aaaa", "aa", true, [0, 2]],
  ["İstanbul 林晚", "林晚", false, [9]],
  ["abc", "", false, []],
])("%j holds %j", (text, query, caseSensitive, starts) => {
  expect(computeMatches(text, query, caseSensitive).map(({ start }) => start)).toEqual(starts);
});
