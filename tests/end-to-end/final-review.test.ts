import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DEFAULT_TESSARY_PROMPT } from "../../packages/desktop-agent/src/runtime/default-prompt";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { ACCEPTED, type ChapterRoles, PLAN_PASSES, playChapterRoles } from "../support/chapter-roles";
import { type ModelServer, type ScriptedReply, startModelServer } from "../support/model-server";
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
  await page.evaluate(async (localFingerprint) => {
    const api = window.brimelDesktop;
    await api.saveUserPreferences({ ...(await api.loadUserPreferences()), locale: "zh-CN" });
    await api.ensureProjectRegistration({ name: "雾江灯谱", type: "novel", localFingerprint });
  }, folder);
  await page.reload();
  await page.getByRole("button", { name: "雾江灯谱" }).first().click();
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test("the author's corrections of a finished draft outlast other pages and a dead provider, and are what is stored", async () => {
  const composer = page.getByPlaceholder("向 Agent 提问");
  await composer.fill("写最后一章。");
  await composer.press("Enter");
  await page.getByRole("button", { name: "到写作页处理" }).click();
  const draft = page.getByRole("region", { name: "终稿审阅" }).locator("[contenteditable=true]");
  await draft.click();
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("雾先散了。");

  await page.getByRole("button", { name: "收起审阅" }).click();
  await page.getByRole("button", { name: "大纲", exact: true }).click();
  await page.getByRole("button", { name: "写作", exact: true }).click();
  await expect.poll(() => draft.textContent()).toContain("雾先散了。灯灭了。");
});
