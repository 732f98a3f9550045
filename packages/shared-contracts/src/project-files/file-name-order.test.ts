/*
 * Checks the listing order starting from reversed names, so that a comparison calling them all
 * equal would fail.
 */
import { expect, it } from "vitest";
import { compareFileNames } from "./file-name-order";

it("lists numbered names as a reader counts, in digits or Chinese numerals", () => {
  const names = ["notes.md", "第一章 风.md", "第2章.md", "第三章.md", "第九章.md", "第10章.md", "第二十一章.md"];
  expect(names.toReversed().sort(compareFileNames)).toEqual(names);
});
