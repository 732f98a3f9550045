/*
 * Checks that a chapter draft under review keeps the author's work until it is accepted. A
 * scripted leader calls the chapter tool, and scripted roles write and judge the draft; the tests
 * then edit it, leave the page, make the writer fail or kill the application. What counts in the
 * end is the manuscript on disk. The start helper replaces both the application and the page, so
 * locators made before a restart belong to the old window.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { dump } from "js-yaml";
import type { Locator, Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DEFAULT_TESSARY_PROMPT } from "../../packages/desktop-agent/src/runtime/default-prompt";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import {
  ACCEPTED,
  type ChapterRoles,
  FAULT,
  GUARD_PASSES,
  PLAN_PASSES,
  playChapterRoles,
} from "../support/chapter-roles";
import { type ModelServer, type ScriptedReply, startModelServer } from "../support/model-server";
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
let page: Page;
/** What the leader says, step by step. */
let steps: ScriptedReply[];

beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "雾江灯谱");
  server = await startModelServer();
  // The roles install their reply function through a server object whose answer method fills this
  // variable. That keeps the real server's single reply function free for the one below, which
  // tells the leader and the roles apart.
  let answerForRole: Parameters<ModelServer["answer"]>[0] = () => undefined;
  const answer: ModelServer["answer"] = (choose) => {
    answerForRole = choose;
  };
  roles = await playChapterRoles({ ...server, answer });
  roles.replies["brief-reviewer-agent"] = Array(4).fill(PLAN_PASSES);
  roles.replies["revision-guard-agent"] = [GUARD_PASSES];
  roles.replies["route-agent"] = Array(4).fill(ACCEPTED);
  steps = [];
  // The leader is known by the start of its prompt and takes the next scripted step, or says 好的。
  // when none is left. Other requests go to the roles.
  server.answer((request) =>
    request.prompt.startsWith(DEFAULT_TESSARY_PROMPT) ? (steps.shift() ?? "好的。") : answerForRole(request),
  );
  storeModelKey(home, server);
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

async function start() {
  application = await startBuiltApplication({ home });
  ({ page } = application);
}

/** Has the leader write the episode's chapter, and looks at the draft. */
async function reviewDraft(episodeId: string | undefined): Promise<Locator> {
  const input = { episodeId, chapterBrief: { goal: "船靠岸之前把信对上" } };
  // The first step calls the chapter tool, the second is what the leader says after it. The list
  // is replaced as a whole, so leftovers of an earlier turn are gone.
  steps = [{ toolCalls: [{ name: "write_chapter", input }] }, "等你审。"];
  const composer = page.getByPlaceholder("向 Agent 提问");
  await composer.fill("写这一章。");
  await composer.press("Enter");
  await page.getByRole("button", { name: "到写作页处理" }).first().click();
  // A locator is looked up again at each use, so the returned draft still works after the page has
  // been left and opened again.
  const draft = page.getByRole("region", { name: "终稿审阅" }).locator("[contenteditable=true]");
  await draft.click();
  return draft;
}

test("the author's corrections of a finished draft outlast other pages and a dead provider, and are what is stored", async () => {
  const { novel, episode_outlines } = makeSampleProject({ folder, chapters: 12 });
  const manuscript = join(folder, novel?.chapters.at(-1)?.sections[0]?.content_file ?? "");
  await start();
  await openProject(page, folder);
  const draft = await reviewDraft(episode_outlines?.at(-1)?.id);
  await page.keyboard.type("雾先散了。");

  await page.getByRole("button", { name: "收起审阅" }).click();
  const enterReview = page.getByRole("button", { name: "进入审阅" });
  await enterReview.waitFor();
  await page.getByRole("button", { name: "大纲", exact: true }).click();
  // Waiting for the button to vanish proves that the writing page was really left before it is
  // opened again.
  await enterReview.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "写作", exact: true }).click();
  await expect.poll(() => draft.textContent()).toContain("雾先散了。");

  // From here the draft writer fails, so the rewrite that is asked for next cannot replace the
  // draft.
  roles.downFrom = "draft-writer-agent";
  await page.getByRole("button", { name: "打回重写…" }).click();
  await page.getByRole("button", { name: "对话太书面" }).click();
  await page.getByRole("button", { name: "提交打回（整章）" }).click();
  await page.getByText("审阅卡已保留").waitFor();
  await expect.poll(() => draft.textContent()).toContain("雾先散了。");
  await page.getByRole("button", { name: "打回重写…" }).click();
  // The failed send-back must also keep its reason, so that the author can send it again without
  // retyping.
  expect(await page.getByRole("textbox", { name: "打回 · 修订意见" }).inputValue()).toBe("对话太书面");
  await page.keyboard.press("Escape");

  roles.downFrom = undefined;
  // The label counts the author's own change, so pressing this button also checks that the edit
  // survived the failed rewrite as one.
  await page.getByRole("button", { name: "接受并继续（携 1 处手改）" }).click();
  await expect.poll(() => readFileSync(manuscript, "utf8")).toContain("雾先散了。");
  await page.getByRole("button", { name: "打开稿件 →" }).click();
  await page.getByRole("main").getByText("雾先散了。").waitFor();
});

test("a chapter that is written before its predecessors waits through a crash with all that the author did to it", async () => {
  // Taking the novel out of the project and deleting its chapters leaves a plan of five episodes
  // with nothing written.
  const { episode_outlines, novel: _unwritten, ...planned } = makeSampleProject({ folder, chapters: 5 });
  rmSync(join(folder, "chapters"), { recursive: true });
  writeFileSync(join(folder, "project.yaml"), dump({ ...planned, episode_outlines }));
  await start();
  await openProject(page, folder);
  // Index 2 is the third episode, whose two predecessors do not exist yet.
  const draft = await reviewDraft(episode_outlines?.[2]?.id);
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("雾先散了。");
  await page.keyboard.press("Control+End");
  await page.keyboard.type("信还在他怀里。");

  // A triple click selects the whole paragraph. The helper stops at the confirmation card, so the
  // caller can change the roles before the rerun is confirmed.
  const refine = async (passage: string) => {
    await draft.getByText(passage).click({ clickCount: 3 });
    await page.getByRole("button", { name: "指挥精修" }).click();
    // The keys go to the instruction, and not over the passage.
    await page.keyboard.type("慢一点");
    await page.getByRole("button", { name: "编译意图 → 确认卡" }).click();
    await page.getByRole("button", { name: "确认并重跑" }).waitFor();
  };
  await refine(FAULT);
  await page.getByRole("button", { name: "确认并重跑" }).click();
  await expect.poll(() => draft.textContent()).toContain("他把信纸折了起来。");
  // The second refinement starts from the sentence that the first one produced. It fails on
  // purpose, so that sentence must remain in the draft.
  await refine("他把信纸折了起来。");
  roles.downFrom = "draft-writer-agent";
  await page.getByRole("button", { name: "确认并重跑" }).click();
  await page.getByText("审阅卡已保留").waitFor();
  roles.downFrom = undefined;
  // What was wanted of the passage still stands there.
  await draft.getByText("他把信纸折了起来。").click({ clickCount: 3 });
  await page.getByRole("button", { name: "指挥精修" }).click();
  expect(await page.getByRole("textbox", { name: "精修选段" }).inputValue()).toBe("慢一点");
  // Killing the process gives it no chance to save on the way out; what the next start shows must
  // already have been stored.
  await application.kill();

  await start();
  await page.getByRole("button", { name: "写作", exact: true }).click();
  await page.getByText("信还在他怀里。").first().waitFor();
  await page.getByRole("button", { name: "接受并继续" }).click();
  // The folder does not exist until a chapter is accepted, so its absence counts as an empty list
  // and the poll can go on.
  const chapters = () => (existsSync(join(folder, "chapters")) ? readdirSync(join(folder, "chapters")) : []);
  await expect.poll(chapters).toEqual([expect.stringMatching(/^第03章/)]);
  const [third = ""] = chapters();
  const text = readFileSync(join(folder, "chapters", third), "utf8");
  // Both typed sentences and the refined passage must be in the stored chapter, while the
  // instruction for the failed refinement must not.
  for (const words of ["雾先散了。", "他把信纸折了起来。", "信还在他怀里。"]) expect(text).toContain(words);
  expect(text).not.toContain("慢一点");
  await expect.poll(() => readdirSync(join(folder, ".brimel", "chapter-candidates"))).toEqual([]);

  // The leader reports once the ledgers have read the chapter.
  await page.getByText("好的。").waitFor();
  // This call puts new steps in the shared list. A report of the leader still on its way would
  // take the tool call meant for the first chapter, hence the wait before it.
  await reviewDraft(episode_outlines?.[0]?.id);
  await page.getByRole("button", { name: "接受并继续" }).click();
  await expect.poll(chapters).toEqual([expect.stringMatching(/^第01章/), third]);
  const listed = page.getByRole("region", { name: "章节" }).getByRole("listitem");
  // parseInt reads the number at the start of a row and ignores the title after it. The first
  // chapter must be listed before the third although it was written later.
  await expect
    .poll(async () => (await listed.allTextContents()).map((row) => Number.parseInt(row, 10)))
    .toEqual([1, 3]);
});
