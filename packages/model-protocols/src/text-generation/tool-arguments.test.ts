import { expect, test } from "vitest";
import { parseToolArguments } from "./tool-arguments";

test.each([
  ['{"path":"第一章.md"}', { path: "第一章.md" }],
  ['{"a":1}{"b":{"c":"}"}}', { b: { c: "}" } }],
  ['Sure: {"a":1}', { a: 1 }],
  ['{"path":"x","opts":{"b":1}', {}],
  ['{"a":1}{"path":"cut o', { a: 1 }],
  ['"{\\"a\\":1}"', { a: 1 }],
  ["[1]", {}],
  ["null", {}],
  ["", {}],
])("%s", (text, input) => {
  expect(parseToolArguments(text)).toEqual(input);
});
