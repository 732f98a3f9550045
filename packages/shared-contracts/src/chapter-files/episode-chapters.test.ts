/*
 * Describes small books as files plus the pairs written down for them, and checks which episode
 * each chapter gets and where it stands. `read` sorts the files as the folder does, runs the
 * pairing and the reading order over the same chapters, and flattens both results into one line,
 * so that a row of the table compares them at once. The last test feeds a document with its pairs
 * written down back in.
 */
import { expect, test } from "vitest";
import { sortChapterOrderingEntries } from "./chapter-order";
import { chaptersByEpisode, inReadingOrder, withEpisodeChapters } from "./episode-chapters";

/**
 * Ids count from 1 and indices from 0: `e3` has index 2, where a chapter numbered 3 belongs as
 * long as nothing shifts the numbers.
 */
const outline = (count: number) => Array.from({ length: count }, (_, index) => ({ id: `e${index + 1}`, index }));
const numbered = (...numbers: number[]) => numbers.map((number) => `第${String(number).padStart(2, "0")}章`);

interface Book {
  episodes: number;
  /** In the order of the folder; a number behind a blank is the file's `order`. */
  files: string[];
  /**
   * Left out, the book counts as one from before pairs were written down, and pairing by place
   * competes with pairing by number. An empty record rules out pairing by place.
   */
  recorded?: Record<string, string>;
  /** Each chapter behind its place: its episode, or a dash. */
  reads: string;
}

function read({ episodes, files, recorded }: Book): string {
  const entries = files.map((file) => {
    const [id = "", order] = file.split(" ");
    return { id, fileName: `${id}.md`, explicitOrder: order === undefined ? null : Number(order) };
  });
  // Pairing by place compares `sort_order` with an episode's index, so it has to be the position
  // after sorting, not the one in `files`.
  const inFolderOrder = sortChapterOrderingEntries(entries).map((entry, sort_order) => ({ ...entry, sort_order }));
  const story = { episode_outlines: outline(episodes), novel: { chapters: inFolderOrder, episode_chapters: recorded } };
  const episodeOf = new Map([...chaptersByEpisode(story)].map(([episode, chapter]) => [chapter, episode]));
  // A chapter without an episode does not count past the next one that has one. Two loose files
  // before the chapter of `e1` get min(0, 0) and min(1, 0), so all three print 1.
  return inReadingOrder(inFolderOrder, story)
    .map(({ chapter, place }) => `${place + 1} ${chapter.id} ${episodeOf.get(chapter.id) ?? "-"}`)
    .join(", ");
}

// Where numbers are shifted, both neighbours must agree. Behind the prologue 第02章 has index 2, so
// 第03章 gets 2 + 3 - 2 = 3, which is `e4`. Around the unwritten interlude 第02章 would be 0 + 2 - 1 =
// 1 from the front but 3 + 2 - 3 = 2 from behind, so it gets none. In the older book of 1, 3 and 4
// both ways find three pairs, and a tie goes to the numbers.
test.each<[string, Book]>([
  [
    "a deleted chapter leaves its number to nobody",
    {
      episodes: 4,
      files: numbered(1, 3, 4),
      recorded: { e1: "第01章", e2: "第02章", e3: "第03章", e4: "第04章" },
      reads: "1 第01章 e1, 3 第03章 e3, 4 第04章 e4",
    },
  ],
  [
    "a file that the agent gave an order stands where its episode stands",
    {
      episodes: 3,
      files: ["第01章", "第02章", "第03章 2"],
      recorded: { e1: "第01章", e2: "第02章", e3: "第03章" },
      reads: "1 第01章 e1, 2 第02章 e2, 3 第03章 e3",
    },
  ],
  [
    "a file written by hand takes the free episode that its number tells, under any usual name",
    {
      episodes: 6,
      files: ["第01章", "第03章 9", "第二章-雨夜", "ch-004", "005 天亮", "第6章（上）"],
      recorded: { e1: "第01章", e3: "第03章" },
      reads: "1 第01章 e1, 2 第二章-雨夜 e2, 3 第03章 e3, 4 ch-004 e4, 5 005 e5, 6 第6章（上） e6",
    },
  ],
  [
    "behind a prologue, numbers are counted from the chapters around",
    {
      episodes: 4,
      files: ["楔子 0", "第01章 1", "第02章 2", "第03章 3"],
      recorded: { e1: "楔子", e2: "第01章", e3: "第02章" },
      reads: "1 楔子 e1, 2 第01章 e2, 3 第02章 e3, 4 第03章 e4",
    },
  ],
  [
    "around an interlude that is not written yet, no number is certain",
    {
      episodes: 4,
      files: numbered(1, 2, 3),
      recorded: { e1: "第01章", e4: "第03章" },
      reads: "1 第01章 e1, 2 第02章 -, 4 第03章 e4",
    },
  ],
  [
    "an afterword, a copy, a date and a volume belong to no episode",
    {
      episodes: 9,
      files: ["第01章", "第01章-副本", "第2卷", "2024-03-01", "后记"],
      recorded: { e1: "第01章" },
      reads: "1 2024-03-01 -, 1 第01章-副本 -, 1 第01章 e1, 2 第2卷 -, 3 后记 -",
    },
  ],
  [
    "two new files with one number leave their episode free",
    { episodes: 2, files: ["第01章（上）", "第01章（下）"], recorded: {}, reads: "1 第01章（上） -, 2 第01章（下） -" },
  ],
  [
    "a file renamed elsewhere is found by its number",
    {
      episodes: 2,
      files: ["第01章", "第02章-天亮"],
      recorded: { e1: "第01章", e2: "第02章-雨夜" },
      reads: "1 第01章 e1, 2 第02章-天亮 e2",
    },
  ],
  [
    "a chapter whose plan was removed does not take the next plan",
    {
      episodes: 2,
      files: numbered(1, 2),
      recorded: { e1: "第01章", gone: "第02章" },
      reads: "1 第01章 e1, 2 第02章 -",
    },
  ],
  [
    "before anything is written, a prologue takes no plan and chapter 3 takes the third",
    { episodes: 3, files: ["楔子", "第03章"], recorded: {}, reads: "1 楔子 -, 3 第03章 e3" },
  ],
  [
    "an older book that lost a chapter long ago goes by its numbers",
    { episodes: 4, files: numbered(1, 3, 4), reads: "1 第01章 e1, 3 第03章 e3, 4 第04章 e4" },
  ],
  [
    "an older book whose last chapter came first, too",
    { episodes: 3, files: ["第01章", "第02章", "第03章 2"], reads: "1 第01章 e1, 2 第02章 e2, 3 第03章 e3" },
  ],
  [
    "an older book without numbers goes by place, as does one with a prologue",
    {
      episodes: 3,
      files: ["2024-03-01", "2024-03-05", "2024-04-01"],
      reads: "1 2024-03-01 e1, 2 2024-03-05 e2, 3 2024-04-01 e3",
    },
  ],
  [
    "a whole outline planned anew finds the chapters again",
    {
      episodes: 2,
      files: numbered(1, 2),
      recorded: { old1: "第01章", old2: "第02章" },
      reads: "1 第01章 e1, 2 第02章 e2",
    },
  ],
  [
    "a book without an outline is counted through",
    { episodes: 0, files: ["楔子 0", "甲", "乙 5"], reads: "1 楔子 -, 2 乙 -, 3 甲 -" },
  ],
])("%s", (_, book) => {
  expect(read(book)).toBe(book.reads);
});

test("pairs are written down once, and outlive what they name", () => {
  const chapters = numbered(1, 2).map((id, sort_order) => ({ id, sort_order }));
  const written = withEpisodeChapters({ episode_outlines: outline(2), novel: { chapters } });
  expect(written.novel).toEqual({ chapters, episode_chapters: { e1: "第01章", e2: "第02章" } });
  // The very same object comes back, not an equal copy, when there is nothing to add.
  expect(withEpisodeChapters(written)).toBe(written);

  // The entry of `e1` stays though its chapter is gone. Only the pair of `e2` is still found, and
  // that one is recorded.
  const withoutFirst = { ...written, novel: { ...written.novel, chapters: chapters.slice(1) } };
  expect(withEpisodeChapters(withoutFirst)).toBe(withoutFirst);
  // Even without a novel an empty record is made, so that files added later are not paired by
  // place.
  const planned = withEpisodeChapters({ episode_outlines: outline(2) });
  expect(planned).toHaveProperty("novel", { chapters: [], episode_chapters: {} });
});
