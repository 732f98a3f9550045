/*
 * Checks that stripping and splicing undo each other exactly, and that markers follow their lines
 * through edits.
 */
import { expect, test } from "vitest";
import { spliceChapterMarkers, stripChapterMarkers } from "./chapter-markers";

const M1 = "<!-- mat-chapter index=1 -->";
/**
 * The first `-->` has text behind it on the line, so the marker runs on to the second.
 */
const M2 = "<!--mat-chapter index=2 --> 旧 -->";

test.each([
  `${M1}\n甲`,
  `甲\n${M1}\n${M2}\n乙\n`,
  `${M1}\n\n\n甲\n乙`,
  `甲\n${M1}`,
  `甲\r\n \t${M1}\r\n\r\n乙\r\n`,
  `\uFEFF${M1}\n甲`,
])("markers taken out and put back leave %j as it was", (text) => {
  const { body, markers } = stripChapterMarkers(text);
  expect(body).not.toContain("mat-chapter");
  expect(spliceChapterMarkers(body, markers)).toBe(text);
});

test("what only looks like a marker is text", () => {
  const text = `${M1} 甲\n<!--mat-chapter-->\n甲 ${M1}`;
  expect(stripChapterMarkers(text)).toEqual({ body: text, markers: [] });
});

test("a marker goes with the line behind it", () => {
  const { markers } = stripChapterMarkers(`甲\n${M1}\n乙\n${M2}\n丙\n`);
  // 丙 is gone, and its marker with it.
  expect(spliceChapterMarkers("新\n甲\n\n乙\n改\n", markers)).toBe(`新\n甲\n\n${M1}\n乙\n改\n`);
  // A marker at the very end has no line to lose, so it is appended even to an empty body.
  expect(spliceChapterMarkers("", stripChapterMarkers(`甲\n${M1}\n乙\n${M2}`).markers)).toBe(M2);
});
