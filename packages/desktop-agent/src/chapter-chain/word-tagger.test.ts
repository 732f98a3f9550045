/*
 * Checks that the words join up to the original text again, and how a noun and a punctuation mark
 * are tagged.
 */
import { expect, it } from "vitest";
import { tagChinese } from "./word-tagger";

it("cuts a text into words and marks what is none", () => {
  expect(tagChinese("")).toEqual([]);
  const words = tagChinese("老人走进茶馆。");
  expect(words.map(({ token }) => token).join("")).toBe("老人走进茶馆。");
  expect(words).toContainEqual({ token: "茶馆", pos: "n" });
  expect(words.at(-1)).toEqual({ token: "。", pos: "x" });
});
