/*
 * Runs the chapter tools by id against a project folder on disk and checks both the reply and what
 * is left in the folder. A fresh index, project and handler map are opened before each test, so
 * files written in one test are not seen by the next. Most tests put files, waiting drafts or
 * ledger rows in place first, then send a call with the project folder and a session id. Events
 * pushed to the pages are collected in a list, which shows when a write stays silent.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { keepWaitingChapter } from "@tessary/desktop-agent";
import type { ChapterStateSummary, ToolEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { createEmptyProjectDocument } from "../../workspace/project-document/new-document";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { createChapterTools } from "./chapter-tools";

let projects: IndexedProjects;
let project: ReturnType<IndexedProjects["addProject"]>;
let tools: ToolHandlers;
let told: ToolEvent[];
/**
 * One mock serves the whole module, so its calls have to be cleared before each test; otherwise
 * the exactly-once check would also count writes of earlier tests.
 */
const degradeMentionLedgerForChapterFile = vi.fn(async () => undefined);

beforeEach(async () => {
  projects = await openIndexedProjects();
  project = projects.addProject("长夜");
  told = [];
  degradeMentionLedgerForChapterFile.mockClear();
  // `typedInto` answers undefined here, so no text counts as unsaved and reads fall through to the
  // file or to a waiting draft.
  tools = createChapterTools({
    ...projects,
    toolEvents: { notifyUI: (event) => void told.push(event) },
    degradeMentionLedgerForChapterFile,
    unsavedTexts: { typedInto: () => undefined },
  });
});
afterEach(() => projects.close());

/**
 * An id that is not in the map gives undefined and fails the test with that id as message. The
 * default session "s" matters: `chapter_read` takes an empty session id for the writing of
 * chapters and then looks for a newer draft first.
 */
async function call(toolId: string, params: unknown = {}, sessionId = "s") {
  const abort = new AbortController().signal;
  const reply = await tools.get(toolId)?.({ params, projectDir: project.folder, sessionId, abort });
  return reply ?? expect.fail(toolId);
}
/**
 * `content` may be left out, which sends the call as it looks when its arguments were cut off.
 */
const write = (chapterId: string, content?: string) => call("chapter_write", { chapterId, content });
const textOf = (path: string) => readFileSync(join(project.folder, path), "utf8");

it("writes a chapter under the notes that stand above it, and keeps the former text", async () => {
  const whole = "---\norder: 12\n---\n# 雨夜\n";
  // The count covers the whole file without whitespace, frontmatter included: 3 for each of the
  // two rules, 8 for "order:12" and 3 for "#雨夜" make 17.
  expect(await write("ch-012", whole)).toEqual({
    title: "chapter_write: ch-012",
    output: "第 12 章已写入并保存（约 17 字），可以继续下一章了。",
    metadata: { wordCount: 17, previousContent: null, existedBefore: false },
  });
  expect(told).toEqual([
    { type: "chapter:changed", projectPath: project.folder, chapterId: "ch-012" },
    { type: "file:changed", projectPath: project.folder, path: "chapters/ch-012.md" },
  ]);
  // Has to stand before the second write, which calls the mock again.
  expect(degradeMentionLedgerForChapterFile).toHaveBeenCalledExactlyOnceWith(project.folder, "ch-012");

  // Right after another write, too: the author may have typed in between.
  project.write("chapters/ch-012.md", `${whole}作者的话`);
  // The text sent has no frontmatter, so the one in the file is kept and counted: 14 characters of
  // it and 4 of prose make 18. The ideographic space counts as whitespace here, yet stays in the
  // file.
  expect((await write("ch-012", "雨　停了。")).metadata).toEqual({
    wordCount: 18,
    previousContent: `${whole}作者的话`,
    existedBefore: true,
  });
  expect(textOf("chapters/ch-012.md")).toBe("---\norder: 12\n---\n雨　停了。");
  const history = ".brimel/history/chapters/ch-012.md";
  // The snapshot is taken just before the file is replaced, so it holds the author's addition. The
  // first write had no former text to keep, which leaves a single entry.
  expect(readdirSync(join(project.folder, history)).map((name) => textOf(join(history, name)))).toEqual([
    `${whole}作者的话`,
  ]);

  told.length = 0;
  // With the kept frontmatter the text equals the file, so the handler answers before it takes a
  // snapshot or notifies anyone.
  expect((await write("ch-012", "雨　停了。")).output).toBe(
    "第 12 章内容已是最新（约 18 字），无需改动——可以继续下一章了。",
  );
  expect(told).toEqual([]);
  // Neither an empty text nor a lone heading is prose, and the chapter has some by now. The first
  // write of a bare heading went through because no file stood there.
  for (const nothing of ["", "# 雨夜\n"]) await expect(write("ch-012", nothing)).rejects.toThrow("没有写入");
  expect(textOf("chapters/ch-012.md")).toBe("---\norder: 12\n---\n雨　停了。");
});

it("changes nothing for a call that was cut off or leads out of the project", async () => {
  project.write("chapters/第01章.md", "雨");
  await expect(write("第01章")).rejects.toThrow("content must be a string");
  await expect(call("chapter_write", { content: "雨" })).rejects.toThrow("chapterId must be a string");
  await expect(write("", "雨")).rejects.toThrow("chapterId must not be empty");
  // The id is joined below `chapters`, so two steps up leave the project. One step up, as in the
  // next call, stays inside and is refused for the folder it points at.
  await expect(write("../../别处", "雨")).rejects.toThrow("Path escapes project directory");
  await expect(write("../.git/hooks", "雨")).rejects.toThrow("cannot be changed as files");
  // Refusals come before the directory is made and before the snapshot, so neither a new folder
  // nor a history appears.
  expect(readdirSync(project.folder)).toEqual(["chapters"]);
  expect(readdirSync(join(project.folder, "chapters"))).toEqual(["第01章.md"]);
  // An id may lead to another place inside the project: this one lands in `notes.md` at its root.
  // As it is not of the form ch-012, the reply quotes it instead of giving a chapter number.
  expect((await write("../notes", "线索")).output).toContain("「../notes」已写入");
  expect(textOf("notes.md")).toBe("线索");

  // The folder check has to run before the recursive `mkdirSync`, which would otherwise bring a
  // deleted project back with one chapter in it.
  rmSync(project.folder, { recursive: true });
  await expect(write("第01章", "雨")).rejects.toThrow("Project folder not found");
  expect(existsSync(project.folder)).toBe(false);
});

it("reads a chapter whole, whatever its encoding", async () => {
  mkdirSync(join(project.folder, "chapters"));
  writeFileSync(join(project.folder, "chapters/旧稿.md"), Uint8Array.from([0xb5, 0xda, 0xd2, 0xbb, 0xd5, 0xc2]));
  expect(await call("chapter_read", { chapterId: "旧稿" })).toEqual({ title: "chapter: 旧稿", output: "第一章" });
  await expect(call("chapter_read", { chapterId: "没有" })).rejects.toThrow("未找到章节：没有");
  await expect(call("chapter_read", { chapterId: "../../a" })).rejects.toThrow("Path escapes project directory");
});

it("reads a chapter that waits for the author, as long as its file has no prose", async () => {
  mkdirSync(join(project.folder, "chapters"));
  const file = join(project.folder, "chapters/第03章.md");
  // A heading alone is no prose, so the read falls back to the waiting draft.
  writeFileSync(file, "# 靠岸\n");
  const data = { chapterId: "第03章", episodeId: "ep-3", candidate: { content: "船靠了岸。" } };
  keepWaitingChapter(project.folder, { sessionId: "s", createdAt: new Date().toISOString(), data });
  const read = async () => (await call("chapter_read", { chapterId: "第03章" })).output;
  expect(await read()).toBe("【这一章写好了，作者还没有采纳，文字可能还会改】\n\n船靠了岸。");
  // The draft is still waiting, but prose in the file now wins over it.
  writeFileSync(file, "# 靠岸\n\n船沉了。");
  expect(await read()).toBe("# 靠岸\n\n船沉了。");
});

it("reads a chapter as it was written anew for those who write others, unless the author has changed it since", async () => {
  mkdirSync(join(project.folder, "chapters"));
  const file = join(project.folder, "chapters/第03章.md");
  writeFileSync(file, "船沉了。");
  const data = { chapterId: "第03章", episodeId: "ep-3", candidate: { content: "船靠了岸。" } };
  // Lies a second ahead so that the file, written just now, is surely older than the draft.
  const createdAt = new Date(Date.now() + 1000).toISOString();
  keepWaitingChapter(project.folder, { sessionId: "s", createdAt, isReadBack: true, data });
  const read = async (sessionId: string) => (await call("chapter_read", { chapterId: "第03章" }, sessionId)).output;
  // Only the empty session id gets the draft in place of prose in the file; a named session still
  // reads the file.
  expect([await read("leader"), await read("")]).toEqual(["船沉了。", expect.stringMatching(/采纳.*\n\n船靠了岸。$/)]);
  // Moves the file's modification time past the draft's creation, which counts as a change by the
  // author.
  utimesSync(file, new Date(), new Date(Date.now() + 60_000));
  expect(await read("")).toBe("船沉了。");
});

it("hands a rewritten passage to the author", async () => {
  // No ch-1 exists, neither as a file nor as a draft, so there is no text to compare the passage
  // with and it is passed on.
  expect(await call("rewrite_passage", { chapterId: "ch-1", originalText: "雨", replacement: "夜雨" })).toEqual({
    title: "rewrite_passage",
    output: "选段改写已备好（约 2 字）。请等待用户审阅。",
    metadata: { type: "passage", chapterId: "ch-1", originalText: "雨", replacement: "夜雨" },
  });
  project.write("chapters/ch-2.md", "灯灭了。\n\n船靠了岸。");
  const rewrite = (originalText: string) =>
    call("rewrite_passage", { chapterId: "ch-2", originalText, replacement: "雾" });
  // Clauses of more than three characters decide if there are any. 船靠了岸 has four and is in the
  // chapter, so the misquoted 灯熄了 does no harm.
  expect((await rewrite("灯熄了，船靠了岸！")).metadata).toMatchObject({ type: "passage" });
  // 灯又亮了 is the only clause long enough to count, and the chapter does not have it.
  await expect(rewrite("灯又亮了，船沉了。")).rejects.toThrow("逐字照抄");
  // Whatever the author could not be shown is refused, so that the model calls again.
  for (const [missing, given] of Object.entries({
    replacement: { chapterId: "ch-1", originalText: "雨" },
    originalText: { chapterId: "ch-1", replacement: "夜雨", original: "雨" },
    chapterId: { originalText: "雨", replacement: "夜雨" },
  })) {
    // Each case lacks one argument and must be refused by its name; a misnamed `original` does not
    // stand in for `originalText`.
    await expect(call("rewrite_passage", given)).rejects.toThrow(missing);
  }
});

it("lists the chapters with what the ledgers know of them", async () => {
  expect(await call("chapter_list")).toMatchObject({
    output: "尚未创建章节目录（还没有任何章节）。",
    metadata: { count: 0 },
  });
  const chapter = (id: string, sort_order: number, content_file: string) => ({
    id,
    title: id,
    sort_order,
    sections: [{ id: `${id}-s`, sort_order: 0, content_file }],
  });
  const episode = (id: string, index: number) => ({ id, index, title: id });
  // Two entries lead to the file 02.md, one of them with a backslash. The list below shows story
  // time 7 from ep-2 and not 9 from ep-4, so the earlier entry counts.
  projects.projectDocuments.saveProject(project.folder, {
    ...createEmptyProjectDocument("长夜"),
    episode_outlines: [episode("ep-1", 0), episode("ep-2", 1), episode("ep-3", 2), episode("ep-4", 3)],
    novel: {
      chapters: [
        chapter("c1", 0, "chapters/01.md"),
        chapter("c2", 1, "chapters\\02.md"),
        chapter("c3", 2, "chapters/03.md"),
        chapter("c4", 3, "chapters/02.md"),
      ],
    },
  } as Parameters<typeof projects.projectDocuments.saveProject>[1]);
  const summarise = (episodeId: string, storyTimeStart: number, storyTimeEnd: number) =>
    projects.worldStore.upsertChapterSummary(project.projectId, {
      episodeId,
      episodeIndex: 0,
      storyTimeEnd,
      tokenEstimate: 0,
      truncated: false,
      patchRowidHigh: 0,
      summary: { storyTimeStart } as ChapterStateSummary,
    });
  summarise("ep-1", 3, 5);
  // Start and end are equal, which the list prints as one number instead of a range.
  summarise("ep-2", 7, 7);
  summarise("ep-4", 9, 9);
  projects.worldStore.writeSynopsis(project.projectId, "ep-1", "林晚上岛");
  // It stays when the chapter's summary is forgotten.
  projects.worldStore.writeSynopsis(project.projectId, "ep-3", "灯灭了");
  // An outdated synopsis is still listed, marked as from before the rewriting. Without a summary,
  // ep-3 shows no story time.
  projects.worldStore.markSynopsisOutdated(project.projectId, "ep-3");

  project.write("chapters/01.md", "---\norder: 1\n---\n\n　　雨落在灯塔上。\n");
  project.write("chapters/02.md", "\n# 空首行");
  project.write("chapters/03.md", "## 灯灭");
  project.write("chapters/04.md", `a${"雨".repeat(3000)}`);
  writeFileSync(join(project.folder, "chapters/05.md"), Uint8Array.from([0x61, 0xb5, 0xda]));
  project.write("chapters/笔记.txt", "不是章节");
  project.write("../secret.md", "别人的文字");
  // The link leads to a file beside the project folder. Neither it nor the .txt file may be
  // listed, hence the count of 5.
  symlinkSync(join(projects.home, "secret.md"), join(project.folder, "chapters/外.md"));

  const { output, metadata } = await call("chapter_list");
  expect(output.split("\n").slice(0, 3)).toEqual([
    "01.md: 　　雨落在灯塔上。（storyTime 3-5）— 林晚上岛",
    "02.md: 02.md（storyTime 7）",
    "03.md: 灯灭 — （改写以前）灯灭了",
  ]);
  expect(output.split("\n").slice(3)).toEqual([expect.stringMatching(/^04\.md: a雨{1300,}$/), "05.md: a第"]);
  expect(metadata).toEqual({ count: 5 });

  vi.spyOn(projects.projectDocuments, "loadProject").mockImplementation(() => {
    throw new Error("disk I/O error");
  });
  // When the project document cannot be loaded, the list still comes from the files, here without
  // the synopsis.
  expect((await call("chapter_list")).output).toContain("03.md: 灯灭\n");
});

it("lists the chapters in the order of the book, whatever their files are called", async () => {
  const names = ["序章", "第99章", "第100章", "第101章"];
  // 第101章 is left out of the book and comes last. Sorting by name would put 第100章 before 第99章.
  const chapters = names.slice(0, 3).map((id, sort_order) => ({
    id,
    title: id,
    sort_order,
    sections: [{ id: `${id}-s`, sort_order: 0, content_file: `chapters/${id}.md` }],
  }));
  const document = { ...createEmptyProjectDocument("长夜"), novel: { chapters } };
  projects.projectDocuments.saveProject(project.folder, document as never);
  for (const name of names) project.write(`chapters/${name}.md`, "雨");
  expect((await call("chapter_list")).output).toBe(names.map((name) => `${name}.md: 雨`).join("\n"));
});

it("leaves no chapter of a long novel out, and shortens the first ones", async () => {
  // 400 chapters of 300 characters make 120,000, twice what the list may hold, so about half of
  // the text has to go.
  for (let number = 1000; number < 1400; number++) project.write(`chapters/${number}.md`, "雨".repeat(300));
  const { output } = await call("chapter_list");
  const lines = output.split("\n");
  expect(output.length).toBeLessThanOrEqual(60_000);
  // The lower bound keeps the shortening from cutting far more than the limit asks for.
  expect(output.length).toBeGreaterThan(59_000);
  expect(lines).toHaveLength(400);
  expect(lines[0]).toBe("1000.md");
  expect(lines.at(-1)).toBe(`1399.md: ${"雨".repeat(300)}`);
});
