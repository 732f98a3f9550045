/*
 * Pins which part of a model's reply is cut out as its JSON object, including replies where
 * nothing parses and the text comes back as it is.
 */
import { expect, it } from "vitest";
import { extractJson } from "./extract-json";

// In the nested list, the last brace opens only the inner object and a comma follows the first
// one, so the widest cut is returned unparsed.
it.each([
  ["bare", ' {"a":1} ', '{"a":1}'],
  ["after remarks with braces", '按 {格式} 如下：{"a":1}', '{"a":1}'],
  ["nested, with a remark behind", '{"a":{"b":1}} 完毕', '{"a":{"b":1}}'],
  ["before remarks with braces", '{"a":"1}","b":{}}\n{写完}', '{"a":"1}","b":{}}'],
  ["fenced, with a marker behind", '```json\n{"a":1}\n```\n<写完>', '{"a":1}'],
  ["beside a fence without braces", '```\n无\n```\n{"a":1}', "无"],
  ["in a fence that never closes", '```json\n{"a":1}', '{"a":1}'],
  ["the last of a list", '[{"a":1},{"a":2}]', '{"a":2}'],
  ["a list whose last object is nested", '[{"a":1},{"a":{"b":2}}]', '{"a":1},{"a":{"b":2}}'],
  ["with a comma too many", '好：{"a":"[1,]","b":[1,\n],}', '{"a":"[1,]","b":[1\n]}'],
  ["braces the wrong way round", "} 无 {", "} 无 {"],
])("cuts out an object: %s", (_, reply, expected) => {
  expect(extractJson(reply)).toBe(expected);
});
