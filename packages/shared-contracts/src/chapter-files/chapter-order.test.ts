/*
 * Checks the two orders of chapter files: by explicit order and then by name, and the one that
 * also places files without an order by the number in their name.
 */
import { expect, test } from "vitest";
import { sortChapterOrderingEntries, sortNumberedChapters } from "./chapter-order";

const file = (fileName: string, explicitOrder: number | null = null) => ({ fileName, explicitOrder });

test("chapters stand by their given order, the others behind them by name", () => {
  const entries = [file("第10章.md"), file("第2章.md"), file("zzz.md", 1), file("aaa.md", 3)];
  const names = sortChapterOrderingEntries(entries).map(({ fileName }) => fileName);
  expect(names).toEqual(["zzz.md", "aaa.md", "第2章.md", "第10章.md"]);
  // The caller's array keeps its own order.
  expect(entries[0]?.fileName).toBe("第10章.md");
});

test.each([
  ["between the chapters that its number parts", "第2章-夜.md", "楔子 第1章 第2章-夜 第3章 第4章 后记"],
  ["by its name beside one of the same number", "第3章续.md", "楔子 第1章 第3章 第3章续 第4章 后记"],
  ["behind the chapter that it follows as an interlude", "第3.5章 番外.md", "楔子 第1章 第3章 第3.5章 番外 第4章 后记"],
  ["before the first", "第0章.md", "楔子 第0章 第1章 第3章 第4章 后记"],
  ["behind the last", "005.md", "楔子 第1章 第3章 第4章 005 后记"],
  ["at the end without a number", "番外.md", "楔子 第1章 第3章 第4章 后记 番外"],
])("a chapter that only its name places stands %s", (_place, name, order) => {
  // The book's files have the orders 0 to 4 and the added one has none, so only its name can place
  // it. "第3.5章" counts as 3.05 and lands behind 3; "第0章" has no lower number before it and goes
  // directly in front of "第1章".
  const book = ["楔子", "第1章", "第3章", "第4章", "后记"].map((stem, at) => file(`${stem}.md`, at));
  const names = sortNumberedChapters([file(name), ...book]).map(({ fileName }) => fileName.replace(".md", ""));
  expect(names.join(" ")).toBe(order);
});

// The part behind the dot counts in hundredths: 2.5 becomes 2.05 and 2.10 stays 2.10, hence the
// tenth interlude stands behind the fifth.
test.each([
  "楔子 第1章 第2章 第2.5章 第2.10章 第3章 第10章 后记",
  "Prologue Chapter-1 Chapter-2 Chapter-2.5 Chapter-3 Afterword",
  "第一卷第一章 第一卷第三章 第一卷第十章 第二卷第一章 第十卷第一章",
  "一、雪 二、灯 三、夜 十、井 十一、河 番外",
  "12.5 12.30 2026.12.31",
  "第一章 第二章 第三章 第九章 第十章 第十一章",
])("chapters stand as their numbers tell, interludes behind them, also where none has an order: %s", (order) => {
  const names = order.split(" ");
  // Reversed input makes sure that the expected order comes from sorting.
  const sorted = sortNumberedChapters(names.toReversed().map((name) => file(`${name}.md`)));
  expect(sorted.map(({ fileName }) => fileName.replace(".md", ""))).toEqual(names);
});
