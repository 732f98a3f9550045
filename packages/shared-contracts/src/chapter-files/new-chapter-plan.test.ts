/*
 * Checks how a new chapter is planned for an episode that has none, from its number and file name
 * to the text the file starts with. Most plans are made against a small book whose first two
 * episodes are paired; the tests on naming build a book of their own. The title's clean-up and the
 * file's content are tested apart from the planning.
 */
import { expect, test } from "vitest";
import { stripChapterFrontmatter } from "./chapter-front-matter";
import { autoCreatedChapterFileContent, planAutoCreateChapter, sanitizeChapterStemSegment } from "./new-chapter-plan";

/**
 * The gaps matter: a number follows from `index`, not from the position in this list. Behind 第02章
 * at index 1, `e99` gets 2 + 99 - 1 = 100.
 */
const episode_outlines = [0, 1, 2, 5, 99].map((index) => ({ id: `e${index}`, index }));
const chapters = [
  { id: "第01章", sort_order: 0 },
  { id: "第02章", sort_order: 1 },
];
const document = { episode_outlines, novel: { chapters, episode_chapters: { e0: "第01章", e1: "第02章" } } };

// No plan comes back for `e1`, which has its chapter, nor for `e7`, which is not in the outline.
// An empty title leaves the bare number as both stem and title.
test.each([
  ["e2", "雨夜", { stem: "第03章-雨夜", episodeIndex: 2, title: "雨夜", previousId: "第02章" }],
  ["e2", "", { stem: "第03章", episodeIndex: 2, title: "第03章", previousId: "第02章" }],
  // Whatever is missing before it.
  ["e99", "终", { stem: "第100章-终", episodeIndex: 99, title: "终", previousId: "第02章" }],
  ["e1", "雨夜", undefined],
  ["e7", "雨夜", undefined],
])("the new chapter of %s, called %j", (episodeId, title, plan) => {
  expect(planAutoCreateChapter({ episodeId, document, title })).toEqual(plan);
});

test("a new chapter takes no other's file, and is counted on from the chapters around it", () => {
  const isTaken = (stem: string) => stem === "第03章-雨夜-2";
  const taken = { ...document.novel, chapters: [...chapters, { id: "第03章-雨夜" }, { id: "后记" }] };
  // The entry under `gone` keeps 第03章-雨夜 from counting as a new file. Without it the number 3
  // would pair that file with `e2`, and there would be nothing to plan.
  const blocked = {
    episode_outlines,
    novel: { ...taken, episode_chapters: { gone: "第03章-雨夜", ...taken.episode_chapters } },
  };
  // The plain name is in the document and the one with 2 is refused by `isTaken`, so the count
  // goes on to 3.
  expect(planAutoCreateChapter({ episodeId: "e2", document: blocked, title: "雨夜", isTaken })?.stem).toBe(
    "第03章-雨夜-3",
  );

  // 第01章 stands at index 1 here, so `e2` gets 1 + 2 - 1 = 2, where its index alone would give 3.
  const prologue = { chapters: [{ id: "楔子" }, { id: "第01章" }], episode_chapters: { e0: "楔子", e1: "第01章" } };
  expect(planAutoCreateChapter({ episodeId: "e2", document: { episode_outlines, novel: prologue } })?.stem).toBe(
    "第02章",
  );
});

// The last numbered chapter sets the style and, in Latin books, the count of digits. Where it says
// only "ch" or a bare number, its name and the new title must hold Latin letters and no others;
// "1984" has no letter at all and falls to the Chinese form.
test.each([
  [["Prologue", "Chapter 1 - The Ferry"], "Low Water", "Chapter 2 - Low Water"],
  [["Chapter 01"], "", "Chapter 02"],
  [[], "Low Water", "Chapter 01 - Low Water"],
  [["第01章-渡口"], "Low Water", "第02章-Low Water"],
  [["ch-001"], "雪夜", "第02章-雪夜"],
  [["01 - The Ferry"], "Low Water", "Chapter 02 - Low Water"],
  [[], "A计划", "第01章-A计划"],
  [[], "1984", "第01章-1984"],
])("behind %j the chapter %j is called %j", (ids, title, stem) => {
  // One episode more than there are chapters, so the last is the free one.
  const episodes = [...ids, "new"].map((_, index) => ({ id: `e${index}`, index }));
  const pairs = Object.fromEntries(ids.map((id, index) => [`e${index}`, id]));
  const novel = { chapters: ids.map((id, sort_order) => ({ id, sort_order })), episode_chapters: pairs };
  const book = { episode_outlines: episodes, novel };
  expect(planAutoCreateChapter({ episodeId: `e${ids.length}`, document: book, title })?.stem).toBe(stem);
});

// Only the ASCII colon is illegal on disk; the full-width one stays. "con" is a reserved device
// name on Windows and gets an ending.
test.each([
  ["雨夜:归来", "雨夜归来"],
  ["雨夜：归来", "雨夜：归来"],
  [" 雨夜\u3000 归来 .", "雨夜 归来"],
  ["夜".repeat(41), "夜".repeat(40)],
  ["con", "con-doc"],
])("the title %j stands in the file name as %j", (title, segment) => {
  expect(sanitizeChapterStemSegment(title)).toBe(segment);
});

test("a new chapter file has an order when its neighbour has one, or when it is the first", () => {
  // Without `previousId` the order is the episode's own index; with it, one more than the order in
  // the text before, or none if that has none.
  const first = { stem: "第03章-雨夜", episodeIndex: 2, title: "雨夜" };
  const plan = { ...first, previousId: "第02章" };
  expect(autoCreatedChapterFileContent(first, "雨。")).toBe("---\norder: 2\n---\n\n# 雨夜\n\n雨。");
  expect(autoCreatedChapterFileContent(plan, "雨。", "---\norder: 7\n---\n风。")).toBe(
    "---\norder: 8\n---\n\n# 雨夜\n\n雨。",
  );
  expect(autoCreatedChapterFileContent(plan, "雨。", "风。")).toBe("# 雨夜\n\n雨。");
  expect(stripChapterFrontmatter(autoCreatedChapterFileContent(first))).toBe("\n# 雨夜\n");
});
