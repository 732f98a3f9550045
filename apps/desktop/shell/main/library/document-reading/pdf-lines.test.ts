import { expect, it } from "vitest";
import { joinLines, linesOfPage, type PdfPiece } from "./pdf-lines";

/** Each character is as wide as the type is high. */
const piece = (text: string, x: number, y: number, end = x + text.length * 10): PdfPiece => ({
  text,
  x,
  end,
  y,
  size: 10,
});

it("reads a line in its order, whatever font its parts are set in", () => {
  const row = (...pieces: PdfPiece[]) => linesOfPage(pieces).map(({ text }) => text);
  expect(row(piece("“ ”", 0, 0, 80), piece("先把账", 10, 0), piece("算清楚", 40, 0))).toEqual(["“先把账算清楚”"]);
  expect(row(piece("“ ” “ ”", 0, 0, 90), piece("走", 10, 0), piece("他说", 30, 0), piece("吧。", 60, 0))).toEqual([
    "“走”他说“吧。”",
  ]);
  expect(row(piece("第一章", 0, 0), piece("井底", 32.6, 0), piece("夜", 53, 0))).toEqual(["第一章 井底夜"]);
  expect(row(piece("停 在 院 子 里", 0, 0, 55))).toEqual(["停在院子里"]);
});

it("goes on behind the end of a line and of a page, but not behind a paragraph", () => {
  const [full, right] = ["雪落了一夜城里没有人", 100];
  const page = (...lines: [text: string, x?: number][]) =>
    linesOfPage(lines.map(([text, x = 0], at) => piece(text, x, 700 - at * 15)));
  expect(full.length * 10).toBe(right);
  const first = page(["第一章 井底"], [full], ["说话，只有更夫走过。"], ["他推开门"], [full], ["1", 45]);
  const second = page([full], ["在等他"], [full], ["“走吧”", 20], [full], ["2", 45]);
  expect(joinLines([first, second, page([full], ["3", 45])])).toBe(
    [
      "第一章 井底",
      `${full}说话，只有更夫走过。`,
      "他推开门",
      full,
      "1\n",
      `${full}在等他`,
      full,
      "“走吧”",
      full,
      "2\n",
      full,
      "3",
    ].join("\n"),
  );
  expect(joinLines([page([full]), page([full], ["在等他"])])).toBe(`${full}${full}在等他`);
});
