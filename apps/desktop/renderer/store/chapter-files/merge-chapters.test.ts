/*
 * Checks how front matter is split off and put back, how chapters from files are ordered, and how
 * they merge with those of the project document. `disk` builds a chapter as a file gives it and
 * `stored` one as the document holds it, with different titles and word counts, so a merged value
 * shows which side it came from. The tests share no changing state and can run in any order.
 */
import type { DiskChapter } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import type { ChapterRecord } from "./chapter-record";
import { restoreFrontmatter, splitFrontmatter } from "./front-matter";
import { inFolderOrder, mergeDiskAndStoredChapters } from "./merge-chapters";

test("editors get the prose alone and put the rest back as it was", () => {
  const texts = [
    "---\norder: 1\n---\n雨。",
    "---\r\norder: 1\r\n---\r\n雨。",
    "---\n---\n雨。",
    "雨。",
    "---\norder: 1\n---",
  ];
  for (const text of texts) {
    const { block, body } = splitFrontmatter(text);
    expect(restoreFrontmatter(block, body)).toBe(text);
  }
  // A block without a closing line break gets one before the body, or the text would run on behind
  // the dashes. An empty body gets none.
  expect(restoreFrontmatter("---\norder: 1\n---", "雨。")).toBe("---\norder: 1\n---\n雨。");
});

const disk = (id: string, explicitOrder: number | null = null): DiskChapter => ({
  id,
  explicitOrder,
  title: id,
  wordCount: 9,
  fileName: `${id}.md`,
  contentFile: `chapters/${id}.md`,
});
const stored = (id: string, sortOrder: number, changes: Partial<ChapterRecord> = {}): ChapterRecord => ({
  id,
  sortOrder,
  title: `《${id}》`,
  status: "final",
  summary: "梗概",
  sections: [{ id: "s", sortOrder: 0, contentFile: "old.md", wordCount: 5 }],
  ...changes,
});
const order = (chapters: readonly { id: string }[]) => chapters.map(({ id }) => id).join(" ");

test("chapters stand by their order, then by name; one that cannot be read stays where it was", () => {
  expect(order(inFolderOrder([disk("第10章"), disk("第2章"), disk("第1章")], []))).toBe("第1章 第2章 第10章");
  expect(order(inFolderOrder([disk("a"), disk("c", 1), disk("b")], []))).toBe("c a b");
  const before = [stored("c", 0), stored("a", 1), stored("d", 2), stored("b", 3)];
  const unread = ["b", "a", "new"].map((id) => ({ ...disk(id), isUnread: true as const }));
  // The readable c and d and the unknown "new" are sorted first, as c d new. Then a goes in at its
  // stored place 1 and b at 3, lowest place first, because each insertion shifts what follows.
  expect(order(inFolderOrder([disk("c", 0), disk("d", 2), ...unread], before))).toBe("c a d b new");
});

test("files decide which chapters there are, the document what is noted of them", () => {
  const merged = mergeDiskAndStoredChapters(
    ["a", "new", "b"].map((id, place) => ({ chapter: disk(id), place })),
    [stored("gone", 0), stored("a", 1)],
  );
  expect(merged).toMatchObject([
    { id: "a", title: "《a》", sortOrder: 0, status: "final", summary: "梗概" },
    { id: "new", title: "new", sortOrder: 1, status: "draft", sections: [{ id: "new_main", sortOrder: 0 }] },
    { id: "b", sortOrder: 2 },
  ]);
  // The stored section keeps its id and sort order, while the file's path replaces old.md and its
  // count of 9 replaces 5.
  expect(merged[0]?.sections).toEqual([{ id: "s", sortOrder: 0, contentFile: "chapters/a.md", wordCount: 9 }]);
});

test.each([
  ["a hand-written chapter gets its first heading", "a", { title: "雨夜" }, "雨夜"],
  ["a new heading takes the place of the former one", "雨夜", { title: "灯灭", formerTitle: "雨夜" }, "灯灭"],
  ["a heading that is taken away leaves the title", "雨夜", { title: "a", formerTitle: "雨夜" }, "雨夜"],
  ["a title from elsewhere stays", "靠岸", { title: "灯灭", formerTitle: "雨夜" }, "靠岸"],
])("%s", (_case, storedTitle, file, title) => {
  // In the third case the title equals the id, which means the file has no heading, so the stored
  // title stays although it once came from the file.
  const chapter = { ...disk("a"), ...file };
  expect(mergeDiskAndStoredChapters([{ chapter, place: 0 }], [stored("a", 0, { title: storedTitle })])).toMatchObject([
    { title },
  ]);
});
