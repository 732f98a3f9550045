import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DEFAULT_TESSARY_PROMPT } from "../../packages/desktop-agent/src/runtime/default-prompt";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { ACCEPTED, type ChapterRoles, PLAN_PASSES, playChapterRoles } from "../support/chapter-roles";
import { type ModelServer, type ScriptedReply, startModelServer } from "../support/model-server";
import { openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";
import { useShippedPrompts } from "../support/shipped-prompts";
import { storeModelKey } from "../support/stored-model-key";

useShippedPrompts();

let home: string;
let server: ModelServer;
let roles: ChapterRoles;
let application: RunningApplication;
let page: Page;
/** What the leader says, step by step. */
let steps: ScriptedReply[];
let manuscript: string;

beforeEach(async () => {
  home = temporaryHome();
  const folder = join(home, "Documents", "Tessary", "雾江灯谱");
  const project = makeSampleProject({ folder, chapters: 12 });
  manuscript = join(folder, project.novel?.chapters.at(-1)?.sections[0]?.content_file ?? "");
  server = await startModelServer();
  let answerForRole: Parameters<ModelServer["answer"]>[0] = () => undefined;
  const answer: ModelServer["answer"] = (choose) => {
    answerForRole = choose;
  };
  roles = await playChapterRoles({ ...server, answer });
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  roles.replies["route-agent"] = [ACCEPTED];
  const input = { episodeId: project.episode_outlines?.at(-1)?.id, chapterBrief: { goal: "船靠岸之前把信对上" } };
  steps = [{ toolCalls: [{ name: "write_chapter", input }] }, "等你审。"];
  server.answer((request) =>
    request.prompt.startsWith(DEFAULT_TESSARY_PROMPT) ? (steps.shift() ?? "好的。") : answerForRole(request),
  );
  storeModelKey(home, server);
  application = await startBuiltApplication({ home });
  ({ page } = application);
  await openProject(page, folder);
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

async function reviewDraft(): Promise<Locator> {
  const composer = page.getByPlaceholder("向 Agent 提问");
  await composer.fill("写最后一章。");
  await composer.press("Enter");
  await page.getByRole("button", { name: "到写作页处理" }).click();
  const draft = page.getByRole("region", { name: "终稿审阅" }).locator("[contenteditable=true]");
  await draft.click();
  return draft;
}

test("the author's corrections of a finished draft outlast other pages and a dead provider, and are what is stored", async () => {
  const draft = await reviewDraft();
  await page.keyboard.type("雾先散了。");

  await page.getByRole("button", { name: "收起审阅" }).click();
  await page.getByRole("button", { name: "大纲", exact: true }).click();
  await page.getByRole("button", { name: "写作", exact: true }).click();
  await page.getByRole("button", { name: "进入审阅" }).click();
  await expect.poll(() => draft.textContent()).toContain("雾先散了。");

  roles.downFrom = "draft-writer-agent";
  await page.getByRole("button", { name: "打回重写…" }).click();
  await page.getByRole("button", { name: "对话太书面" }).click();
  await page.getByRole("button", { name: "提交打回（整章）" }).click();
  await page.getByText("审阅卡已保留").waitFor();
  await expect.poll(() => draft.textContent()).toContain("雾先散了。");

  roles.downFrom = undefined;
  await page.getByRole("button", { name: "接受并继续（携 1 处手改）" }).click();
  await expect.poll(() => readFileSync(manuscript, "utf8")).toContain("雾先散了。");
  await page.getByRole("button", { name: "打开稿件 →" }).click();
  await page.getByRole("main").getByText("雾先散了。").waitFor();
});

test("a crash takes no corrections of a draft: they wait for the author at the next start", async () => {
  const draft = await reviewDraft();
  await page.keyboard.type("雾先散了。");
  const corrected = await draft.textContent();
  const waiting = join(home, "Documents", "Tessary", "雾江灯谱", ".brimel", "chapter-candidates");
  const kept = () => readdirSync(waiting).map((name) => readFileSync(join(waiting, name), "utf8"));
  await expect.poll(() => existsSync(waiting) && kept()).toEqual([expect.stringContaining("雾先散了。")]);
  await application.kill();

  application = await startBuiltApplication({ home });
  ({ page } = application);
  await page.getByRole("button", { name: "写作", exact: true }).click();
  await page.getByText("雾先散了。").first().waitFor();
  await page.getByRole("button", { name: "应用选中" }).first().click();
  await expect.poll(() => readFileSync(manuscript, "utf8").replace(/\s/g, "")).toContain(corrected?.replace(/\s/g, ""));
  await expect.poll(() => readdirSync(waiting)).toEqual([]);
});
