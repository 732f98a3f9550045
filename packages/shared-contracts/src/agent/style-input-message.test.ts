/*
 * Checks that a built style message parses back into its sample, that building refuses marker
 * lines inside either text, and which contents parse to null.
 */
import { expect, test } from "vitest";
import { buildStyleInputMessage, parseStyleInputMessage } from "./style-input-message";

const F = "[style-input-fragment]";
const N = "[style-input-notes]";

test.each([
  ["雨落在瓦上。\n她没有回头。", "冷一点"],
  ["", "只有说明"],
  ["一行", undefined],
  [`句中提到 ${N} 也无妨`, "好"],
])("a sample travels in a message and comes back", (fragment, notes) => {
  expect(parseStyleInputMessage(buildStyleInputMessage(fragment, notes))).toEqual({
    fragment,
    ...(notes && { notes }),
  });
});

// Lines are trimmed before comparison, so neither spaces nor a trailing "\r" hides a marker. With
// both markers present the error names the fragment's, which is looked up first.
test.each([
  [`a\n ${N} \nb`, undefined, `fragment contains the reserved marker line ${N}`],
  [`${N}\r\n${F}`, undefined, `fragment contains the reserved marker line ${F}`],
  ["a", F, `notes contains the reserved marker line ${F}`],
])("a marker line inside a text is refused", (fragment, notes, message) => {
  expect(() => buildStyleInputMessage(fragment, notes)).toThrow(message);
});

// Parsing, unlike building, trims nothing, and only the first fragment marker counts: in the
// second row its bad position gives null although a proper marker line follows.
test.each([
  ["hello", null],
  [`见 ${F}\n${F}\nx`, null],
  [`${F} x`, null],
  [`${F}\r\nx`, null],
  [`请看：\n${F}\nx`, { fragment: "x" }],
  [F, { fragment: "" }],
  [`${F}\nx\n${N}`, { fragment: "x", notes: "" }],
  [`${F}\n${N}\nx`, { fragment: `${N}\nx` }],
  [`${F}\nx\n${N}!\ny`, { fragment: `x\n${N}!\ny` }],
])("%j holds %j", (content, parsed) => {
  expect(parseStyleInputMessage(content)).toEqual(parsed);
});
