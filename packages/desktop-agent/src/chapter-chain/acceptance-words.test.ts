/*
 * Checks that a verdict accepts when it holds one of the words undenied, and does not when one of
 * those words is denied, even beside an undenied one, or when none occurs.
 */
import { expect, test } from "vitest";
import { soundsAccepting } from "./acceptance-words";

const WORDS = ["accept", "pass", "通过", "采纳"];

test.each(["accepted", "auto_accept", "通过", "建议通过", "不错，通过", "run passes", "未见硬伤。采纳"])(
  "%s accepts",
  (verdict) => expect(soundsAccepting(verdict, WORDS)).toBe(true),
);

test.each([
  "不通过",
  "未通过",
  "没通过",
  "不予通过",
  "不建议通过",
  "没有被采纳",
  "无法通过",
  "拒绝采纳",
  "unacceptable",
  "not accepted",
  "cannot be accepted",
  "does not yet pass",
  "not_pass",
  "未通过，改完再通过",
  "重写",
])("%s does not accept", (verdict) => expect(soundsAccepting(verdict, WORDS)).toBe(false));
