import { expect, it } from "vitest";
import { findPassage } from "./find-passage";

const TEXT = "\uFEFF灯亮了。\r\n\r\n守灯人说：灯亮了。\r\n\r\n他下楼。\r\n雨还在下(第一夜)。";
/**
 * An empty range holds no match, so the search goes on to the whole text.
 */
const anywhere = { charStart: 0, charEnd: 0 };

it.each([
  ["in its anchor, though the phrase recurs", "灯亮了。", { charStart: 7, charEnd: 16 }, [3, 6, "灯亮了。"]],
  ["at the very start", "灯亮了。", { charStart: 0, charEnd: 5 }, [1, 1, "灯亮了。"]],
  ["over the end of a paragraph", "他下楼。 雨还在下(第 一夜)", anywhere, [5, 1, "他下楼。"]],
  ["elsewhere, when the text has moved", "雨还在下", { charStart: 0, charEnd: 5 }, [6, 1, "雨还在下"]],
])("finds a quotation %s", (_case, quote, anchor, [line, column, text]) => {
  expect(findPassage(TEXT, { quote, anchor })).toEqual({ line, column, text });
});

it("leaves a quotation that is gone to the editor", () => {
  expect(findPassage(TEXT, { quote: "雪", anchor: anywhere })).toEqual({ line: 1, text: "雪" });
  // White space alone leaves no characters to search for, and counts as not found.
  expect(findPassage(TEXT, { quote: " ", anchor: anywhere })).toEqual({ line: 1, text: " " });
});
