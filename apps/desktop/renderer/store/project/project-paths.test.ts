/*
 * Drive paths match in any letter case, other paths only in the same one, and an empty path equals
 * only the identical value.
 */
import { expect, it } from "vitest";
import { sameProjectPath } from "./project-paths";

it.each<[string | null | undefined, string | null | undefined, boolean]>([
  ["C:\\Books\\长夜\\", "c:/books/长夜", true],
  ["/书/长夜", "/书/长夜/", true],
  ["/Books/A", "/books/a", false],
  ["/", "/", true],
  ["", undefined, false],
  [null, null, true],
  ["/书", null, false],
])("%s and %s are one project: %s", (a, b, isSame) => {
  expect(sameProjectPath(a, b)).toBe(isSame);
});
