import { expect, test } from "vitest";
import { stripChapterFrontmatter } from "./chapter-front-matter";
import { resolveChapterIdForEpisode, resolveEpisodeIdForChapter } from "./episode-chapters";
import { autoCreatedChapterFileContent, planAutoCreateChapter, sanitizeChapterStemSegment } from "./new-chapter-plan";

const episodeOutlines = [0, 1, 2, 5, 99].map((index) => ({ id: `e${index}`, index }));
const novelChapters = [
  { id: "第01章", sort_order: 0 },
  { id: "第02章", sort_order: 1 },
];

test("an episode without a chapter gets a file that sorts into its place", () => {
  expect(planAutoCreateChapter({ episodeId: "e2", episodeOutlines, novelChapters, title: "雨夜" })).toEqual({
    stem: "第03章-雨夜",
    episodeIndex: 2,
    title: "雨夜",
  });
  expect(planAutoCreateChapter({ episodeId: "e0", episodeOutlines })).toEqual({
    stem: "第01章",
    episodeIndex: 0,
    title: "第01章",
  });
});

test.each([
  ["the episode already has a chapter", { episodeId: "e1" }],
  ["chapters before it are missing", { episodeId: "e5" }],
  [
    "a chapter that was moved has the file's name",
    { episodeId: "e2", novelChapters: [...novelChapters, { id: "第03章", sort_order: 5 }] },
  ],
  ["the episode is unknown", { episodeId: "e7" }],
  ["the caller wants a chapter of its own", { episodeId: "e2", directChapterId: "序章" }],
])("no file is planned when %s", (_, request) => {
  expect(planAutoCreateChapter({ episodeOutlines, novelChapters, ...request })).toBeUndefined();
});

test.each([
  ["雨夜:归来", "雨夜归来"],
  ["雨夜：归来", "雨夜：归来"],
  [" 雨夜\u3000 归来 .", "雨夜 归来"],
  ["夜".repeat(41), "夜".repeat(40)],
  ["con", "con-doc"],
])("the title %j stands in the file name as %j", (title, segment) => {
  expect(sanitizeChapterStemSegment(title)).toBe(segment);
});

test("a new chapter file carries its order, its heading and the prose", () => {
  const plan = { stem: "第03章-雨夜", episodeIndex: 2, title: "雨夜" };
  expect(autoCreatedChapterFileContent(plan, "雨下了一夜。")).toBe("---\norder: 2\n---\n\n# 雨夜\n\n雨下了一夜。");
  expect(stripChapterFrontmatter(autoCreatedChapterFileContent(plan))).toBe("\n# 雨夜\n");
});

test("episode and chapter find each other only one to one", () => {
  const twins = [...novelChapters, { id: "第02章-旧", sort_order: 1 }];
  expect(resolveChapterIdForEpisode(episodeOutlines, novelChapters, "e1")).toBe("第02章");
  expect(resolveChapterIdForEpisode(episodeOutlines, twins, "e1")).toBeUndefined();
  expect(resolveChapterIdForEpisode(undefined, undefined, "e1", "序章")).toBe("序章");

  expect(resolveEpisodeIdForChapter(episodeOutlines, novelChapters, "第02章")).toBe("e1");
  expect(resolveEpisodeIdForChapter(episodeOutlines, twins, "第02章")).toBeUndefined();
  expect(resolveEpisodeIdForChapter([...episodeOutlines, { id: "e1b", index: 1 }], novelChapters, "第02章")).toBe(
    undefined,
  );
  expect(resolveEpisodeIdForChapter(episodeOutlines, [{ id: "附录" }], "附录")).toBeUndefined();
});
