/*
 * Checks the text built from a chapter summary, the shortening of a synopsis, and the life of the
 * summary's index entry. The first two are tried as plain functions. The entry is tried against an
 * indexed project with one chapter file, where a synopsis and a summary are stored, the index is
 * run again, and the found names, models and embedded texts are compared. Each entry test gets its
 * own projects, closed afterwards.
 */
import { type ChapterStateSummary, chapterStateSummarySchema, projectDocumentSchema } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { createEmptyProjectDocument } from "../../workspace/project-document/new-document";
import { truncateSynopsisForSummary } from "./chapter-chunks";
import { buildChapterSummaryBodyText } from "./chapter-summary-entries";

const PLACE = { episodeId: "ep-1", episodeIndex: 0, storyTimeStart: null, storyTimeEnd: null };
const summaryOf = (fields: Partial<ChapterStateSummary>) => chapterStateSummarySchema.parse({ ...PLACE, ...fields });
const promise = (title: string) => ({ promiseId: title, title, stage: "planted" as const });

it("tells what a chapter leaves behind, and nothing of what it does not", () => {
  const bond = { subjectId: "沈砚", path: "/relations/阿蘅", storyTime: 1 };
  const full = summaryOf({
    synopsis: " 沈砚找到了灯。 ",
    characterEndStates: [
      { subjectId: "c1", name: "沈砚", type: "character", state: {} },
      { subjectId: "阿蘅", type: "character", state: {} },
    ],
    relationshipChanges: [{ ...bond, summary: " 和好 " }, bond],
    newEntities: [{ subjectId: "x", type: "item", name: "旧灯" }],
    nextChapterPayoffs: [{ promiseId: "p", title: "断桥" }],
  });
  // The synopsis and the first change lose their outer blanks. The second character has no name
  // and appears under its subjectId, and the change without a summary shows its path instead.
  // Foreshadowing and open promises are empty here and leave no line.
  expect(buildChapterSummaryBodyText(full).split("\n")).toEqual([
    "沈砚找到了灯。",
    "出场角色：沈砚、阿蘅",
    "关系变化：沈砚：和好；沈砚/relations/阿蘅",
    "新登场：旧灯（item）",
    "下章回收：断桥",
  ]);
  const promises = summaryOf({ openPromises: [promise("断桥"), promise("旧灯")] });
  expect(buildChapterSummaryBodyText(promises)).toBe("未决承诺：断桥、旧灯");
});

it("shortens a synopsis without tearing a character", () => {
  expect(truncateSynopsisForSummary("灯".repeat(160))).toBe("灯".repeat(160));
  expect(truncateSynopsisForSummary("灯".repeat(200))).toBe(`${"灯".repeat(160)}…`);
  // The character 𠮷 takes two UTF-16 units, so a cut at 160 units would fall inside the first one.
  // It is dropped whole, which leaves 159 characters before the ellipsis.
  expect(truncateSynopsisForSummary(`${"灯".repeat(159)}𠮷𠮷`)).toBe(`${"灯".repeat(159)}…`);
  expect(truncateSynopsisForSummary(" ")).toBeNull();
});

describe("the entry of a summary", () => {
  let projects: IndexedProjects;
  let folder: string;

  beforeEach(async () => {
    projects = await openIndexedProjects();
    const project = projects.addProject("长夜", { "chapters/ch-1.md": "雨下了一夜，渡口的灯始终没有亮。" });
    folder = project.folder;
    // Episode and chapter have different ids but share title and place 0.
    const plan = {
      ...createEmptyProjectDocument("长夜"),
      episode_outlines: [{ id: "ep-1", index: 0, title: "雨夜", summary: "" }],
      novel: { chapters: [{ id: "ch-1", title: "雨夜", sort_order: 0, sections: [] }] },
    };
    projects.projectDocuments.saveProject(folder, projectDocumentSchema.parse(plan));
  });
  afterEach(() => projects.close());

  const summarise = (fields: Partial<ChapterStateSummary>) =>
    projects.worldStore.upsertChapterSummary("00001", {
      episodeId: "ep-1",
      episodeIndex: 0,
      storyTimeEnd: null,
      summary: summaryOf(fields),
      tokenEstimate: 0,
      truncated: false,
      patchRowidHigh: 0,
    });
  const reindex = () => projects.storyIndex.reindexChapterSummaryEntry("00001", folder, "ep-1");

  it("lets the passages of its chapter be found by the synopsis as well", async () => {
    // The synopsis is stored apart from the summary, whose own fields stay empty below. The
    // entry's text is nevertheless the synopsis, so the store joins the two when it lists
    // summaries.
    projects.worldStore.writeSynopsis("00001", "ep-1", "沈砚找到了引魂灯");
    summarise({});
    await reindex();
    expect(projects.find("引魂灯").map(({ name }) => name)).toEqual(["第1章·段1", "第1章摘要"]);
    expect(projects.embeddedTexts()).toEqual([
      "沈砚找到了引魂灯",
      "[梗概：沈砚找到了引魂灯]\n雨下了一夜，渡口的灯始终没有亮。",
    ]);
    // Body, label and model are as before, so the stored hash matches and nothing is embedded a
    // second time.
    await reindex();
    expect(projects.embeddedTexts()).toHaveLength(2);

    // The hash still matches, but the stored model differs from the resolved one, which is enough
    // to have the summary entry written again. One of the two entries keeps the first model.
    projects.settings.embeddingModel = "another";
    await reindex();
    expect(projects.find().map(({ model }) => model)).toEqual(["embedder", "another"]);

    // A change of the world state takes the summary away, not what the chapter tells.
    projects.database.getDb().exec("DELETE FROM tessary_chapter_summary");
    // With the row gone the run deletes the entry and returns before it gets to the passages, so
    // these are brought up to date by a call of their own.
    await reindex();
    await projects.storyIndex.reindexChapter("00001", folder, "ch-1");
    expect(projects.find("引魂灯").map(({ name }) => name)).toEqual(["第1章·段1"]);
    expect(projects.vectorIds()).toEqual(["00001:ch-1#c0"]);
  });

  it("is not taken away where the id belongs to something else", async () => {
    // This row holds the very id that the summary of ep-1 would have. No summary is stored, so the
    // run goes straight to the deletion, which must stop at the foreign source kind.
    projects.database.getDb().exec(`
      INSERT INTO tessary_entry (entry_id, project_id, entry_type, source_kind, name, body_text)
      VALUES ('00001:ep-1#summary', '00001', '规则', 'setting_md', '门规', '不得私斗')`);
    await reindex();
    expect(projects.find()).toHaveLength(1);
    expect(projects.logged.at(-1)).toMatchObject({ sourceKind: "setting_md", entryId: "00001:ep-1#summary" });
  });
});
