/*
 * Runs the built application on a sample book against a local model server, and checks that
 * chapter files and the episodes in project.yaml stay matched when chapters are deleted, renamed,
 * inserted, restored or written again. Each test first shapes the book's folder and then calls
 * openBook, which starts the application on it. `write` has the chapter of one episode written and
 * answers which files changed, while `listed` reads the rows of the writing page. Episodes are
 * addressed by id throughout, as their numbers shift.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type ProjectDocument, stripChapterFrontmatter } from "@tessary/shared-contracts";
import { dump, load } from "js-yaml";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { ACCEPTED, type ChapterRoles, PLAN_PASSES, playChapterRoles } from "../support/chapter-roles";
import { type ModelServer, startModelServer } from "../support/model-server";
import { openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";
import { useShippedPrompts } from "../support/shipped-prompts";
import { storeModelKey } from "../support/stored-model-key";

useShippedPrompts();

let home: string;
let folder: string;
let server: ModelServer;
let roles: ChapterRoles;
let application: RunningApplication;

// The server comes first, because the roles are played on it and the stored key refers to it. The
// application is left to openBook, so that a test can still change the files.
beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "雾江灯谱");
  server = await startModelServer();
  roles = await playChapterRoles(server);
  storeModelKey(home, server);
});
// Relies on the test having called openBook. The application ends before its server and its home
// are taken away.
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

const file = (name: string) => join(folder, "chapters", name);
/**
 * With an empty name, `file` gives the chapters folder itself.
 */
const texts = () => new Map(readdirSync(file("")).map((name) => [name, readFileSync(file(name), "utf8")]));
/**
 * Parsed anew at each call, so that polling sees what the application has saved meanwhile.
 */
const stored = () => load(readFileSync(join(folder, "project.yaml"), "utf8")) as ProjectDocument;

async function openBook(): Promise<void> {
  application = await startBuiltApplication({ home });
  await openProject(application.page, folder);
  // `listed` reads rows of this page, so it has to be open.
  await application.page.getByRole("button", { name: "写作", exact: true }).click();
}

/** The numbers and files of the writing page's list. */
const listed = () =>
  application.page
    .locator("li[data-chapter]")
    .evaluateAll((rows) =>
      rows.map((row) => `${row.textContent?.match(/^\d+/)?.[0]} ${row.getAttribute("data-chapter")}`),
    );

/** Writes the chapter of an episode, and answers which files hold another text than before. */
async function write(episodeId: string, text: string): Promise<string[]> {
  // Has to be read before the chain runs, as the changed files are found by comparison with it.
  const before = texts();
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  roles.replies["route-agent"] = [ACCEPTED];
  // The title becomes part of a new file's name, as in "第07章-灯.md". A chapter that has a file
  // already keeps that file's name.
  roles.replies["draft-writer-agent"] = [JSON.stringify({ title: "灯", text })];
  const answer = await application.ask("runChapterChain", {
    projectPath: folder,
    episodeId,
    chapterBrief: { goal: "船靠岸之前把信对上" },
    autonomy: "auto",
  });
  expect(answer).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });
  // A new file has no text in `before`, so it counts as changed. A file that vanished is not
  // reported.
  const changed = [...texts()].filter(([name, now]) => before.get(name) !== now).map(([name]) => name);
  // Each changed file must hold the new text, so a side effect on another chapter fails here as
  // well.
  for (const name of changed) expect(texts().get(name)).toContain(text);
  return changed;
}

test("a book that loses a chapter, gets one in between and one under another name keeps every text with its episode", async () => {
  const { novel, episode_outlines: episodes = [] } = makeSampleProject({ folder, chapters: 12 });
  const names = novel?.chapters.map(({ id }) => id) ?? [];
  // Indexes 6 to 8 are the episodes numbered 7 to 9.
  const [idOf7 = "", idOf8 = "", idOf9 = ""] = episodes.slice(6, 9).map(({ id }) => id);
  await openBook();
  await expect.poll(listed).toHaveLength(12);

  await application.ask("deleteEntry", file(`${names[6]}.md`));
  await expect.poll(listed).toHaveLength(11);
  // The row at index 6 now reads 8: a number belongs to the episode and does not close up when a
  // file is gone.
  expect((await listed())[6]).toBe(`8 ${names[7]}`);
  expect(await write(idOf8, "第八章重写过了。")).toEqual([`${names[7]}.md`]);
  // Episode 7 outlived its file, so writing it makes a new one, named after its number and the
  // title.
  expect(await write(idOf7, "第七章又有了。")).toEqual(["第07章-灯.md"]);
  await expect.poll(listed).toHaveLength(12);
  expect((await listed()).slice(6, 8)).toEqual(["7 第07章-灯", `8 ${names[7]}`]);

  const { page } = application;
  await application.ask("gitInit", folder);
  // Keeps the state in which the ninth chapter still has its first name. The restore at the end
  // returns to it.
  const { oid } = await application.ask("gitCreateNode", folder, "插入新章之前");
  await application.ask("renameEntry", file(`${names[8]}.md`), file("灯塔.md"));
  await expect.poll(listed).toContain("9 灯塔");
  // The episode follows the renamed file. Writing it does not bring the former name back.
  expect(await write(idOf9, "第九章也重写了。")).toEqual(["灯塔.md"]);

  await page.getByRole("button", { name: "结构" }).click();
  // This attribute counts from 0, so 2 is the third chapter, the one that the menu entry names.
  await page.locator('[data-chapter="2"]').first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "在第 3 章左侧插入新章" }).click();
  await expect.poll(() => stored().episode_outlines?.length).toBe(13);
  await page.getByRole("button", { name: "在此章新建场景（第 3 章）" }).first().press("Enter");
  // The new episode took index 2, and with it the number 3.
  const inserted = stored().episode_outlines?.find(({ index }) => index === 2);
  await expect.poll(() => stored().scene_graph?.nodes.some(({ episodeId }) => episodeId === inserted?.id)).toBe(true);
  await page.getByRole("button", { name: "写作", exact: true }).click();
  // The former third chapter moves to number 4, while its file keeps its name.
  await expect.poll(async () => (await listed())[2]).toBe(`4 ${names[2]}`);
  expect(await write(inserted?.id ?? "", "插进来的一章。")).toEqual(["第03章-灯.md"]);
  await expect
    .poll(async () => (await listed()).slice(1, 4))
    .toEqual([`2 ${names[1]}`, "3 第03章-灯", `4 ${names[2]}`]);

  await application.ask("gitRestoreVersion", folder, oid, "回到插入新章之前");
  // Going back takes away no file that is newer. It belongs to no episode then.
  await expect.poll(listed).toContain(`9 ${names[8]}`);
  // "灯塔.md" is still on disk with a chapter nine in it, yet the text goes to the restored file,
  // since that one belongs to the episode again.
  expect(await write(idOf9, "第九章第三次写。")).toEqual([`${names[8]}.md`]);
});

test("the agent's chapter joins eleven that were written elsewhere, and replaces none when it is written again", async () => {
  const { episode_outlines: episodes = [], novel, ...document } = makeSampleProject({ folder, chapters: 12 });
  const last = novel?.chapters.at(-1)?.id ?? "";
  // The twelfth episode stays planned but has no file, which leaves it for the agent to write.
  rmSync(file(`${last}.md`));
  // Without their front matter, the eleven files are bare text.
  for (const [name, text] of texts()) writeFileSync(file(name), stripChapterFrontmatter(text));
  // As an earlier version has left it.
  const chapters = novel?.chapters.slice(0, -1) ?? [];
  writeFileSync(join(folder, "project.yaml"), dump({ ...document, episode_outlines: episodes, novel: { chapters } }));
  await openBook();
  await expect.poll(listed).toHaveLength(11);
  expect(await write(episodes.at(-1)?.id ?? "", "第十二章。")).toEqual(["第12章-灯.md"]);
  await expect.poll(async () => (await listed()).at(-1)).toBe("12 第12章-灯");
  // The second writing must find the file of the first. A further new file, or a change to one of
  // the eleven, would show in this list.
  expect(await write(episodes.at(-1)?.id ?? "", "第十二章，再写一遍。")).toEqual(["第12章-灯.md"]);
});

test("a chapter of an imported manuscript is read into the ledgers, though nobody has planned it", async () => {
  // Episodes, scenes and chapter list are taken out of the document, so the application has just
  // the files to go by.
  const { episode_outlines, scene_graph, novel, ...document } = makeSampleProject({ folder, chapters: 3 });
  writeFileSync(join(folder, "project.yaml"), dump(document));
  await openBook();
  await expect.poll(listed).toHaveLength(3);
  const row = application.page.locator("li[data-chapter]").nth(1);
  await row.getByRole("button", { name: "重提取" }).press("Enter");
  await application.page.getByText("重提取完成").first().waitFor();
  // The second row was chosen, so the episode made for it has index 1. The other two chapters get
  // none.
  expect(stored().episode_outlines).toMatchObject([{ index: 1, status: "drafted" }]);
  expect(await listed()).toHaveLength(3);
});
