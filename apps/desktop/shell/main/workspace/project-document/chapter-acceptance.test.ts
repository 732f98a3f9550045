/*
 * Lands accepted texts in a project folder on disk and looks at what became of the chapter's file
 * and of the document. Each test saves a document with the four outlined episodes, calls
 * `landChapter`, and reads the result back from the folder. The first test covers the making of a
 * chapter and its place among others, the second the rewriting of one that exists, the third an
 * episode that is not in the outline. The folder is new for each test, so no chapter file is left
 * over from the one before.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chaptersByEpisode, episodeOutlineSchema, inReadingOrder } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { openProjectDocuments } from "../../../../../../tests/support/project-documents";
import { createEmptyProjectDocument } from "./new-document";

let home: string;
let folder: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "chapter-acceptance-"));
  folder = join(home, "长夜");
  mkdirSync(join(folder, "chapters"), { recursive: true });
});
afterEach(() => rmSync(home, { recursive: true }));

const episode_outlines = ["e1", "e2", "e3", "e4"].map((id, index) =>
  episodeOutlineSchema.parse({ id, index, title: id }),
);

/** The chapters of the first, third and fourth episode, with the `order` that stands above each. */
it.each<[string, Record<string, number | undefined>, Record<string, string>?]>([
  ["with an order each", { 序章: 0, 渡口: 1, 归航: 2 }],
  ["without any", { "01": undefined, "03": undefined, "04": undefined }],
  ["with some", { "01": undefined, 渡口: 5, "04": undefined }],
  ["in which the chapter was deleted", { "01": 0, "03": 2, "04": 3 }, { e2: "02" }],
])("puts a new chapter where its episode stands, in a folder %s", (_case, orders, deleted = {}) => {
  // The zero in front keeps "01" from counting as an array index, so the keys stay in the order
  // written here. A plain "1" would be moved ahead of 渡口.
  const ids = Object.keys(orders);
  const chapters = ids.map((id, sort_order) => {
    const order = orders[id];
    const content_file = `chapters/${id}.md`;
    writeFileSync(join(folder, content_file), `${order === undefined ? "" : `---\norder: ${order}\n---\n`}正文`);
    return { id, title: id, sort_order, sections: [{ id: `${id}_main`, sort_order: 0, content_file }] };
  });
  const [first = "", third = "", fourth = ""] = ids;
  const written = { e1: first, e3: third, e4: fourth };
  const documents = openProjectDocuments(home);
  // In the last case e2 still points to "02", which is not among the chapters. That entry must not
  // keep a new chapter from being made.
  const novel = { chapters, episode_chapters: { ...written, ...deleted } };
  documents.saveProject(folder, { ...createEmptyProjectDocument("长夜"), episode_outlines, novel });

  const candidate = { title: "靠岸", content: "船靠了岸。" };
  // No chapter has the id "e2", so the landing makes one, and its real id is known only from the
  // answer.
  const landed = documents.landChapter(folder, { chapterId: "e2", episodeId: "e2", runId: "run", candidate });
  expect(readFileSync(join(folder, landed.path), "utf8")).toMatch(/# 靠岸\n\n船靠了岸。$/);
  const after = openProjectDocuments(home).loadProject(folder);
  const story = { episode_outlines: after?.episode_outlines, novel: after?.novel };
  expect(Object.fromEntries(chaptersByEpisode(story))).toEqual({ ...written, e2: landed.chapterId });
  const inOrder = inReadingOrder(after?.novel?.chapters ?? [], story).map(({ chapter }) => chapter.id);
  expect(inOrder).toEqual([first, landed.chapterId, third, fourth]);
});

it("leaves a chapter that is written anew its heading and its notes", () => {
  const documents = openProjectDocuments(home);
  documents.saveProject(folder, { ...createEmptyProjectDocument("长夜"), episode_outlines });
  // The first call makes the chapter; later ones find it through episode e1 and write to the same
  // file.
  const land = (title: string | undefined, content: string) => {
    const accepted = { chapterId: "e1", episodeId: "e1", runId: "run", candidate: { title, content } };
    return join(folder, documents.landChapter(folder, accepted).path);
  };
  const file = land("夜渡", "船没有来。");
  const textAfter = (former: string, title: string | undefined, content = "船靠了岸。") => {
    // The former text is taken from the file, not from the document, so writing the file by hand
    // is enough to set it.
    writeFileSync(file, former);
    land(title, content);
    return readFileSync(file, "utf8");
  };
  expect(textAfter("---\norder: 3\n---\n\n# 第七章 夜渡\n\n旧文。\n", "靠岸")).toMatch(
    /^---\norder: 3\n---\n+# 第七章 靠岸\n\n船靠了岸。$/,
  );
  // Only the title between the number and the closing asterisks is exchanged, so both ornaments
  // stay.
  expect(textAfter("# **第七章 夜渡**\n\n旧文。", "靠岸")).toBe("# **第七章 靠岸**\n\n船靠了岸。");
  expect(textAfter("# 夜渡\n\n旧文。", undefined)).toBe("# 夜渡\n\n船靠了岸。");
  // A heading that the new text brings along wins over the former heading and over the candidate's
  // title.
  expect(textAfter("# 夜渡\n\n旧文。", "靠岸", "# 渡口\n\n船靠了岸。")).toBe("# 渡口\n\n船靠了岸。");
  expect(textAfter("旧文。", "靠岸")).toBe("船靠了岸。");
});

it("says why a text has no place when its episode has left the outline", () => {
  const documents = openProjectDocuments(home);
  documents.saveProject(folder, { ...createEmptyProjectDocument("长夜"), episode_outlines });
  const accepted = { chapterId: "e9", episodeId: "e9", runId: "run", candidate: { content: "船靠了岸。" } };
  expect(() => documents.landChapter(folder, accepted)).toThrow("它已不在大纲里");
});
