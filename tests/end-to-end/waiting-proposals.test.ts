/*
 * Plays a model that proposes four changes in one turn, then checks that undecided ones outlive a
 * killed process and that decided ones reach the project. The function ask fills the steps queue,
 * the model server takes a reply from it for each request of the leader, and the turn is over when
 * the queue is empty and the send button is back. The helpers read the shared page variable, so a
 * restart has to replace it before they are used again.
 */
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { DEFAULT_TESSARY_PROMPT } from "../../packages/desktop-agent/src/runtime/default-prompt";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { type ModelServer, type ScriptedReply, startModelServer } from "../support/model-server";
import { openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";
import { storeModelKey } from "../support/stored-model-key";

let home: string;
let folder: string;
let server: ModelServer;
let application: RunningApplication;
let page: Page;
let steps: ScriptedReply[];

beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "雾江灯谱");
  makeSampleProject({ folder, chapters: 3 });
  server = await startModelServer();
  // Requests with another prompt get no scripted reply and leave the queue alone, so the order of
  // steps holds for the leader's requests.
  server.answer(({ prompt }) => (prompt.startsWith(DEFAULT_TESSARY_PROMPT) ? steps.shift() : undefined));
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

const conversation = () => page.getByRole("log");
/** The cards in the conversation, each as "name: what became of it". */
const cards = () =>
  conversation()
    .locator("header:has([data-outcome])")
    .evaluateAll((headers) =>
      headers.map((header) =>
        [...header.querySelectorAll("span:not([data-kit])")].map(({ textContent }) => textContent?.trim()).join(": "),
      ),
    );

/** Some providers give every call the same id. */
const call = (name: string, input: object): ScriptedReply => ({ toolCalls: [{ id: "call_1", name, input }] });

async function ask(text: string, ...replies: ScriptedReply[]) {
  // The closing text is one more reply: four tool calls make five requests before the queue is
  // empty.
  steps = [...replies, "你看看。"];
  await page.getByPlaceholder("向 Agent 提问").fill(text);
  await page.keyboard.press("Enter");
  await expect.poll(() => steps, { timeout: 20_000 }).toEqual([]);
  await page.getByRole("button", { name: "发送" }).waitFor();
}

test("what the leader proposes waits over a crash, and its cards say what became of it", async () => {
  const card = { id: "xman", type: "character", name: "陆小鸣", summary: "守灯人。" };
  const page1 = { op: "create_file", title: "灯塔", content: "灯在江底。" };
  // The operation fly in the last call is expected to leave a ⚠ in the conversation and no card.
  await ask(
    "加一张卡，写一页灯塔。",
    call("asset_cards_update", { actions: [{ op: "add_card", card }] }),
    call("setting_md_update", { settingId: "灯塔", actions: [page1] }),
    call("author_profile_update", { note: "喜欢短句。" }),
    call("scene_graph_update", { actions: [{ op: "fly" }] }),
  );
  await page.getByRole("button", { name: "拒绝", exact: true }).last().click();
  // The page 灯塔 waits too, but is expected among these cards only after it has been accepted.
  const proposed = ["更新资产卡: 等待审阅", "编辑想记一笔关于你的观察: ✕ 已丢弃"];
  await expect.poll(cards).toEqual(proposed);
  expect(await conversation().textContent()).toContain("⚠");

  // A kill gives no chance to save on the way out, so the proposals must already be stored.
  await application.kill();
  application = await startBuiltApplication({ home });
  ({ page } = application);
  await conversation().getByText("你看看。").waitFor();
  await expect.poll(cards).toEqual(proposed);
  await page.getByRole("button", { name: "查看改动" }).click();
  await page.getByText("守灯人。").waitFor();
  await page.getByRole("button", { name: "应用选中" }).click();
  await page.getByRole("button", { name: "接受", exact: true }).click();
  // The rejected note keeps its card through the restart and both approvals.
  const answered = ["更新资产卡: ✓ 已应用", "更新设定文档 · 灯塔: ✓ 已应用", proposed[1]];
  await expect.poll(cards).toEqual(answered);
  const document = await application.ask("loadProjectDocument", folder);
  expect(document?.asset_cards).toContainEqual(expect.objectContaining({ name: "陆小鸣" }));
  expect(readFileSync(join(folder, "settings", "灯塔.md"), "utf8")).toContain("灯在江底。");
});
