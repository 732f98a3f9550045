/*
 * Pins the exact output of `escapeEditorText` for single pieces of text.
 */
import { expect, test } from "vitest";
import { escapeEditorText } from "./escape-text";

// Seven `#` make no heading and `+甲` lacks the blank of a list item, so both stay bare.
test.each([
  ["- 甲 - 乙", "\\- 甲 - 乙"],
  ["1999. 春 1. 甲", "1999\\. 春 1. 甲"],
  ["+ 甲", "\\+ 甲"],
  ["+甲", "+甲"],
  ["###### 甲", "\\###### 甲"],
  ["####### 甲", "####### 甲"],
  ["~~~", "\\~~~"],
  ["> 甲", "\\> 甲"],
  ["===", "\\==="],
  ["=== 甲", "=== 甲"],
  ["a\\*[b]`", "a\\\\\\*\\[b\\]\\`"],
  ["snake_case 甲__乙 _词_ 词__ _", "snake_case 甲__乙 \\_词\\_ 词\\_\\_ \\_"],
  ["a = b | c ! < &", "a = b | c ! < &"],
])("%j is written as %j", (text, escaped) => {
  expect(escapeEditorText(text)).toBe(escaped);
});
