/*
 * Lays out pages by hand and follows them from the verdict of `isWrittenDownwards` through
 * `turnedPiece` to the joined lines, for columns, turned digits and ordinary pages.
 */
import { expect, it } from "vitest";
import { joinLines, linesOfPage } from "./pdf-lines";
import { isWrittenDownwards, type PdfText, turnedPiece } from "./vertical-pdf-page";

const text = (str: string, x: number, y: number, more: Partial<PdfText> = {}): PdfText => ({
  str,
  transform: [10, 0, 0, 10, x, y],
  width: 10,
  height: 10,
  isVertical: false,
  ...more,
});
const column = (characters: string, x: number) =>
  [...characters].map((character, at) => text(character, x, 700 - at * 10));
const read = (texts: PdfText[]) => joinLines([linesOfPage(texts.map(turnedPiece))]);

it("reads columns from the right, whether each character or its font makes them", () => {
  const placed = [...column("第一章", 500), ...column("雪落了一夜︐城里", 480), ...column("没有人︒", 460)];
  // A quarter turn in the matrix: one piece of two characters, counted as 2 onwards. With the 3
  // heads of the columns that makes 5, against 12 downwards.
  const turned = text("12", 460, 660, { transform: [0, -10, 10, 0, 460, 660], width: 12 });
  expect(isWrittenDownwards([...placed, turned])).toBe(true);
  expect(read([...placed, turned])).toBe("第一章\n雪落了一夜，城里没有人。12");
  const set = [
    text("雪落了一夜︐城里", 480, 700, { isVertical: true, height: 80 }),
    text("没有人︒", 460, 700, { isVertical: true }),
  ];
  expect(isWrittenDownwards(set)).toBe(true);
  expect(read(set)).toBe("雪落了一夜，城里没有人。");
});

it("takes no other page for a vertical one", () => {
  // 乙 below 甲 counts as 1 downwards, against 6 onwards for 甲 and the line of five.
  expect(isWrittenDownwards([text("甲", 50, 700), text("乙", 50, 680), text("雪落了一夜", 50, 660)])).toBe(false);
  expect(isWrittenDownwards([])).toBe(false);
});
