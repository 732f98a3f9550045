/*
 * Builds pages from pieces with made-up positions and checks the text that comes out of them. The
 * first test looks at single rows from `linesOfPage`; the others pass its lines on to `joinLines`,
 * which decides where a paragraph goes on and what was only printed around the text. Coordinates
 * carry the meaning here: `y` falls down the page, most lines are 15 apart, and a line counts as
 * full or short by its `end`. Several tests repeat a pattern 12 times because `joinLines` trusts a
 * habit of the book only from 10 examples on.
 */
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
  // Both parts lie within the piece of quotation marks and touch at 40, so they fill its one blank
  // together.
  expect(row(piece("“ ”", 0, 0, 80), piece("先把账", 10, 0), piece("算清楚", 40, 0))).toEqual(["“先把账算清楚”"]);
  expect(row(piece("“ ” “ ”", 0, 0, 90), piece("走", 10, 0), piece("他说", 30, 0), piece("吧。", 60, 0))).toEqual([
    "“走”他说“吧。”",
  ]);
  // A blank needs a gap of more than 2, a fifth of the size: 2.5 gives one, 0.5 does not.
  expect(row(piece("第一章", 0, 0), piece("井底", 32.5, 0), piece("夜", 53, 0))).toEqual(["第一章 井底夜"]);
  expect(row(piece("the", 0, 0, 12), piece("sea", 14.2, 0, 26), piece("海", 28.2, 0))).toEqual(["the sea 海"]);
  // Five characters of 10 leave 5 of the 55 for four blanks, less than the 8 they would need, so
  // the blanks come from stretching.
  expect(row(piece("停 在 院 子 里", 0, 0, 55))).toEqual(["停在院子里"]);
  expect(row(piece("那是 12 月 24 日，Tom 走了", 0, 0))).toEqual(["那是12月24日，Tom 走了"]);
  // Read as a heading, so the blanks around its figures stay.
  expect(row(piece("第 12 章 1984 年", 0, 0))).toEqual(["第 12 章 1984 年"]);
});

// The third line ends at 80 of 100. The next one can first be divided behind "街，", which takes 20
// and did not fit, so the line is no short one. "街" alone would have fitted.
it("goes on behind a line from which a character was taken along by its punctuation", () => {
  const lines = linesOfPage([
    piece("雪落了一夜城里没有人", 0, 45),
    piece("出门他把灯拨亮她没有", 0, 30),
    piece("说话只有更夫走过", 0, 15),
    piece("街，然后雨就停了。", 0, 0),
  ]);
  expect(joinLines([lines])).toBe("雪落了一夜城里没有人出门他把灯拨亮她没有说话只有更夫走过街，然后雨就停了。");
});

// "disappear-ance" stands nowhere else in the text, so the hyphen goes. In the table below,
// "twenty-three" is also written within a line and keeps its own.
it("puts a word together that was divided at the end of its line", () => {
  const lines = linesOfPage([
    piece("The disappear-", 0, 30),
    piece("ance of the sea", 0, 15, 140),
    piece("was told.", 0, 0),
  ]);
  expect(joinLines([lines])).toBe("The disappearance of the sea was told.");
});

it.each([
  ["counted twenty-", "three and twenty-three.", "counted twenty-three and twenty-three."],
  ["“Go,” said the man.", "“I will.”", "“Go,” said the man. “I will.”"],
  ["It was late—", "too late", "It was late—too late"],
  ["он вошёл в дом и", "закрыл дверь", "он вошёл в дом и закрыл дверь"],
  ["un café très", "élégant", "un café très élégant"],
  ["他说“走。", "“我不走", "他说“走。“我不走"],
])("joins %s and %s as they were written", (line, next, joined) => {
  // Each second line ends at 100 of 300 and an indented one follows. That makes indentation the
  // mark of a paragraph, so a full line may go on even behind a full stop.
  const indented = Array.from({ length: 12 }, (_, at) => [
    piece("Snow fell.", 15, 1000 - at * 30, 300),
    piece("He left.", 0, 985 - at * 30, 100),
  ]);
  const lines = [...indented.flat(), piece(line, 15, 600, 300), piece(next, 0, 585, 290)];
  expect(joinLines([linesOfPage(lines)]).split("\n")).toEqual([...Array(12).fill("Snow fell. He left."), joined]);
});

it("goes on behind a sentence that fills its line where more room parts the paragraphs", () => {
  // Gaps within a paragraph are 15 and those between two are 25, above the limit of 20.25 (15 ×
  // 1.35).
  const paragraphs = Array.from({ length: 12 }, (_, at) => [
    piece("雪落了一夜城里没有人", 0, 1000 - at * 80),
    piece("出门他把灯拨亮她走了。", 0, 985 - at * 80, 100),
    piece("他走了。", 0, 970 - at * 80),
    piece("天亮以后他推开了门。", 0, 945 - at * 80),
  ]);
  expect(joinLines([linesOfPage(paragraphs.flat())]).split("\n")).toEqual(
    Array(12).fill(["雪落了一夜城里没有人出门他把灯拨亮她走了。他走了。", "天亮以后他推开了门。"]).flat(),
  );
});

it("goes on behind a sentence that fills its line where all paragraphs are indented", () => {
  const paragraphs = Array.from({ length: 12 }, (_, at) => [
    piece("雪落了一夜城里人。", 20, 1000 - at * 30, 110),
    piece("他走了。", 0, 985 - at * 30),
  ]);
  // The heading is not indented and follows a full line, yet must not be joined to it:
  // `readHeading` makes the exception.
  const nextChapter = [piece("雪落了一夜城里人。", 20, 600, 110), piece("第二章 雪夜", 0, 585)];
  const joined = joinLines([linesOfPage([...paragraphs.flat(), ...nextChapter])]);
  expect(joined.split("\n")).toEqual([
    ...Array(12).fill("雪落了一夜城里人。他走了。"),
    "雪落了一夜城里人。",
    "第二章 雪夜",
  ]);
});

it.each(["7", "- 7 -", "7/340", "第 7 页 / 共 340 页", "第7页，共340页"])("leaves the page number %s out", (number) => {
  // Number less page index is 7 on each of the three pages, and three such matches are needed
  // before a number is dropped.
  const pages = [7, 8, 9].map((page) =>
    linesOfPage([piece("雪落了一夜。", 0, 30), piece(number.replace("7", String(page)), 0, 0)]),
  );
  expect(joinLines(pages)).toBe("雪落了一夜。\n\n雪落了一夜。\n\n雪落了一夜。");
});

it("leaves out what a browser prints around each page, although it writes that first", () => {
  const linesOf = (name: string) => [..."雪雨风夜灯火"].map((sign) => `${name}${sign}落了城里没有人`);
  // The text starts higher than the address above it in this order, which opens a new column for
  // it. Without its changing "1/3", the address has one name on all three pages.
  const pages = [..."甲乙丙"].map((name, page) =>
    linesOfPage([
      piece("12/31/26 长夜", 0, 800),
      piece(`https://example.com ${page + 1}/3`, 0, 20),
      ...linesOf(name).map((text, at) => piece(text, 0, 700 - at * 15)),
    ]),
  );
  expect(joinLines(pages)).toBe([..."甲乙丙"].flatMap(linesOf).join(""));
});

it("goes on behind words that end many pages of a long book", () => {
  // "了。" ends the first, fourth and seventh page. Pages three apart form no run, so it is kept as
  // text.
  const pages = [..."甲乙丙丁戊己庚辛壬"].map((name, page) =>
    linesOfPage([
      piece(`${name}推开门雪落了一夜`, 0, 700),
      piece(`${name}城里没有人出门走`, 0, 685),
      piece(page % 3 ? `${name}他没有说话` : "了。", 0, 670),
    ]),
  );
  expect(joinLines(pages).split("了。")).toHaveLength(4);
  expect(joinLines(pages)).not.toMatch(/\n了。/);
});

it("measures the lines of a page without what is printed beyond their edges", () => {
  const linesOf = (name: string) => [..."雪雨风夜灯火"].map((sign) => `${name}${sign}落了城里没有人`);
  // The title reaches from -20 to 130. Unless columns are measured again after it is gone, lines
  // that end at 90 would look short and be parted.
  const pages = [..."甲乙丙"].map((name) =>
    linesOfPage([piece("长夜", -20, 800, 130), ...linesOf(name).map((text, at) => piece(text, 0, 700 - at * 15))]),
  );
  expect(joinLines(pages)).toBe([..."甲乙丙"].flatMap(linesOf).join(""));
});

it("leaves out what is printed above each page, but for the first name of a chapter", () => {
  const textOf = (page: string) => [`${page}雪落了一夜城里没有`, "人出门他把灯拨亮她没", `有说话只有更夫走过${page}`];
  // Two titles take turns, so each stands on every other page, which still counts as one run.
  const pages = [..."甲乙丙丁戊己"].map((name, page) =>
    linesOfPage([
      piece(page % 2 ? "长夜" : "第一章 井底", 0, 750),
      ...textOf(name).map((text, at) => piece(text, 0, 700 - at * 15)),
      piece("某某出版社", 0, 600),
    ]),
  );
  // The number belongs to a heading's name, so these are four different names and no run.
  const short = [1, 2, 3, 4].map((page) =>
    linesOfPage([piece(`Chapter ${page}`, 0, 750), piece("雪落了。", 0, 700), piece(`${page}灯亮了。`, 0, 685)]),
  );
  expect(joinLines(short).match(/Chapter \d/g)).toHaveLength(4);
  // Here the heading is already written on the page before, in two lines, so not even the first
  // printed copy stays.
  const begun = linesOfPage([piece("第一章", 40, 700), piece("井底", 40, 680), piece("雪落了一夜。", 0, 650)]);
  expect(joinLines([begun, ...pages]).match(/第一章/g)).toHaveLength(1);
  expect(joinLines(pages)).toBe(`第一章 井底\n${[..."甲乙丙丁戊己"].flatMap(textOf).join("")}`);
});

it("goes on behind the end of a line and of a page, but not behind a paragraph", () => {
  const page = (...lines: [text: string, x?: number][]) =>
    linesOfPage(lines.map(([text, x = 0], at) => piece(text, x, 700 - at * 15)));
  // The page numbers stand last and must go first, or they would part the sentences that cross the
  // pages. Elsewhere a short line, a full stop or the indented "“走吧”" begins a new paragraph.
  const pages = [
    page(
      ["第一章 井底"],
      ["雪落了一夜城里没有人"],
      ["说话，只有更夫走过。"],
      ["他推开门"],
      ["灯还亮着桌上放着一封"],
      ["1", 45],
    ),
    page(
      ["没有写完的信他拿起来"],
      ["看了很久"],
      ["信上只有一个人的名字"],
      ["“走吧”", 20],
      ["她说完就一个人往外走"],
      ["2", 45],
    ),
    page(["再也没有回头看他一眼"], ["3", 45]),
  ];
  expect(joinLines(pages)).toBe(
    [
      "第一章 井底",
      "雪落了一夜城里没有人说话，只有更夫走过。",
      "他推开门",
      "灯还亮着桌上放着一封没有写完的信他拿起来看了很久",
      "信上只有一个人的名字",
      "“走吧”",
      "她说完就一个人往外走再也没有回头看他一眼",
    ].join("\n"),
  );
});
