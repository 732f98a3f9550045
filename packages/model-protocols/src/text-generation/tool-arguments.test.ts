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
  [JSON.stringify({ text: "[{".repeat(200), list: [[1]] }), { text: "[{".repeat(200), list: [[1]] }],
  [`{"path":${"[".repeat(6000)}${"]".repeat(6000)}}`, {}],
  [JSON.stringify({ path: "长".repeat(1_000_000) }), {}],
])("%s", (text, input) => {
  expect(parseToolArguments(text)).toEqual(input);
});
