/*
 * Plays one long session in the window on a project of 300 chapters, in which the author types
 * while a scripted leader changes other files through tools. It then restores a version, makes a
 * second project, goes back, kills the application and starts it again on the same home. After
 * each stage the text on disk is compared with what was typed so far. The first and third
 * sentences must survive, and the second must vanish with the restore. The stages build on each
 * other, so their order cannot be changed.
 */
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { ProjectDocument } from "@tessary/shared-contracts";
import { load } from "js-yaml";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { startModelServer } from "../support/model-server";
import { editorOf, openFile, openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";
import { storeModelKey } from "../support/stored-model-key";

const TITLE = "雾江灯谱";

test("author and leader write into a long work at once; a version, another project and a crash lose none of it", async () => {
  const home = temporaryHome();
  // Vitest runs these callbacks in reverse order, so the home, registered first, is deleted after
  // the applications and the server have stopped.
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const folder = join(home, "Documents", "Tessary", TITLE);
  const { novel, asset_cards = [] } = makeSampleProject({ folder, chapters: 300, charactersPerChapter: 800 });
  const files = novel?.chapters.map(({ sections }) => sections[0]?.content_file ?? "") ?? [];
  // Leader and author get different chapters, the 11th and the 201st, so neither overwrites the
  // other's text.
  const [ofLeader = "", ofAuthor = ""] = [files[10], files[200]];
  const textOf = (file: string) => readFileSync(join(folder, file), "utf8");
  const plan = () => load(textOf("project.yaml")) as ProjectDocument;
  // Typed text goes behind the last character, and the saved file is expected to end in one line
  // break; the trailing space is cut here so that the expected text can be put together.
  const before = textOf(ofAuthor).trimEnd();

  const server = await startModelServer();
  onTestFinished(server.close);
  storeModelKey(home, server);
  const card = { op: "update_card", cardId: asset_cards[0]?.id, patch: { summary: "不再送灯。" } };
  const changes = [
    { name: "write_file", input: { filePath: ofLeader, content: "# 封灯\n\n灯封了。\n" } },
    { name: "asset_cards_update", input: { actions: [card], autoApply: true, selfReviewConfirmed: true } },
  ];
  // Three cases: a request without tools gets a single word, the first one with tools gets both
  // changes as tool calls, and one that already carries a tool result gets the closing text. That
  // text comes in twenty pieces with a pause set, which draws out the answer while the author
  // works. Without the check for a tool result the leader would be told to make the same changes
  // again.
  server.answer(({ body }) => {
    if (!body.tools) return "灯";
    const isDone = body.messages?.some(({ role }) => role === "tool");
    return isDone ? { text: Array(20).fill("灯封了。"), pauseMs: 50 } : { toolCalls: changes };
  });

  const first = await startBuiltApplication({ home });
  onTestFinished(first.kill);
  const { page } = first;
  await openProject(page, folder);

  // The permission is chosen before the request is sent, so that it is in place when the tool
  // calls arrive.
  await page.getByRole("combobox", { name: "执行权限" }).click();
  await page.getByRole("option", { name: "全权" }).click();
  await page.getByPlaceholder("向 Agent 提问").fill("灯行封灯，照着改。");
  await page.keyboard.press("Enter");
  await page.getByText("单元案").waitFor();
  await page.getByRole("textbox", { name: "写下故事梗概" }).fill("灯封了以后的事。");
  await page.getByRole("textbox", { name: "题材标签" }).fill("群像剧");
  await page.keyboard.press("Enter");
  await write(page, ofAuthor, "作者的第一句。");
  // Saving follows the typing with some delay, hence the polling.
  await expect.poll(() => textOf(ofAuthor)).toBe(`${before}作者的第一句。\n`);
  expect(textOf(ofLeader)).toBe("# 封灯\n\n灯封了。\n");
  // What the plan must hold after the first round, and again after the restore and the crash.
  // Other genre tags may be present, and the chapter count shows that no save has cut the long
  // plan short.
  const firstDraft = {
    meta: { synopsis: "灯封了以后的事。" },
    creative_brief: { genre_tags: expect.arrayContaining(["群像剧"]) },
    novel: { chapters: { length: 300 } },
  };
  await expect.poll(plan).toMatchObject(firstDraft);
  expect(plan().asset_cards?.[0]?.summary).toBe("不再送灯。");

  await goTo(page, "写作");
  const chapters = page.getByRole("region", { name: "章节" });
  // The wheel acts on what is under the pointer, so the pointer must be over the list first. The
  // number 300 then shows that the last chapter can be reached.
  await chapters.getByRole("listitem").first().hover();
  await page.mouse.wheel(0, 100_000);
  await chapters.getByText("300", { exact: true }).waitFor();

  const side = page.getByRole("region", { name: "时间线" });
  await page.getByRole("button", { name: "时间线" }).click();
  await side.getByRole("button", { name: "开启版本管理" }).click();
  await side.getByRole("button", { name: "保存进度" }).waitFor();
  // Comes after version management was switched on, so the version to be restored holds the first
  // sentence but not this one.
  await write(page, ofAuthor, "作者的第二句。");
  await goTo(page, "总览");
  await page.getByRole("textbox", { name: "写下故事梗概" }).fill("改坏了。");
  await expect.poll(() => plan().meta.synopsis).toBe("改坏了。");
  await side.getByRole("button", { name: "恢复到此版本" }).press("Enter");
  await page.getByRole("alertdialog").getByRole("button", { name: "恢复" }).click();
  // Once the window shows the old synopsis, the disk is read without polling: the restore must be
  // complete there, and the second sentence must not have been saved over it.
  await expect.poll(() => page.getByRole("textbox", { name: "写下故事梗概" }).inputValue()).toBe("灯封了以后的事。");
  expect(plan()).toMatchObject(firstDraft);
  expect(textOf(ofAuthor)).toBe(`${before}作者的第一句。\n`);

  // Nothing waits for this sentence to be saved before another project is made. The plain check
  // below therefore demands that the switch itself brings it to disk.
  await write(page, ofAuthor, "作者的第三句。");
  await page.keyboard.press("Control+N");
  await page.keyboard.type("晴日");
  await page.keyboard.press("Enter");
  await expect.poll(() => page.getByRole("main").getByRole("textbox", { name: "项目名称" }).inputValue()).toBe("晴日");
  expect(textOf(ofAuthor)).toBe(`${before}作者的第一句。作者的第三句。\n`);
  await page.getByRole("button", { name: "文件", exact: true }).click();
  await page.getByRole("menuitem", { name: "返回项目列表" }).click();
  await openWork(page);
  await editorOf(page, ofAuthor).waitFor();
  // Which project is open reaches the disk within a second.
  await delay(1500);
  // A kill stands for the crash: the work must be recoverable from what is already on disk.
  await first.kill();

  const second = await startBuiltApplication({ home });
  onTestFinished(second.kill);
  // No project is opened by hand here; the second start has to bring back the project and its tab
  // by itself.
  await expect.poll(() => editorOf(second.page, ofAuthor).textContent()).toContain("作者的第一句。作者的第三句。");
  await goTo(second.page, "总览");
  expect(await second.page.getByRole("textbox", { name: "写下故事梗概" }).inputValue()).toBe("灯封了以后的事。");
  expect(plan()).toMatchObject(firstDraft);
});

/**
 * Limited to the main navigation, because buttons elsewhere in the window may bear the same name.
 */
const goTo = (page: Page, name: string) =>
  page.getByRole("navigation", { name: "Main Navigation" }).getByRole("button", { name }).click();

/** Its former tabs come back with it. */
async function openWork(page: Page) {
  // The title may be part of a longer button name and may match more than one button, so the first
  // match is taken.
  await page
    .getByRole("button", { name: new RegExp(TITLE) })
    .first()
    .click();
  await page.getByRole("contentinfo").waitFor();
}

/**
 * Types at the very end of the file, which the expected texts in the test depend on. It returns
 * before anything is saved, so a caller that needs the file on disk has to wait for it.
 */
async function write(page: Page, file: string, text: string) {
  await openFile(page, file);
  await editorOf(page, file).press("Control+End");
  await page.keyboard.type(text);
}
