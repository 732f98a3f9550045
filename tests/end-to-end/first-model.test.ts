/*
 * Sets up a first provider from an address and a key, through several wrong addresses, until the
 * model answers in a new project. The settings dialog is tried with a dead address, a full
 * endpoint address and one without its scheme before the right one is applied. The server's
 * request log then shows which model and key were really used. Home, server and application are
 * made anew for each test and taken down in reverse order.
 */
import { rmSync } from "node:fs";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { type ModelServer, startModelServer } from "../support/model-server";
import { speakChinese } from "../support/project-in-window";

let home: string;
let server: ModelServer;
let application: RunningApplication;

beforeEach(async () => {
  home = temporaryHome();
  server = await startModelServer({ models: ["writer-small", "writer-large", "bge-m3"] });
  application = await startBuiltApplication({ home });
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test("an author with nothing but an address and a key gets an answer, past an incomplete address", async () => {
  const { page } = application;
  await speakChinese(page);
  await page.getByRole("button", { name: "视图", exact: true }).click();
  await page.getByRole("menuitem", { name: "设置" }).click();
  const settings = page.getByRole("dialog", { name: "设置" });
  const field = (name: string) => settings.getByRole("textbox", { name });
  // Takes the last match, because the dialog can show more than one button with the same label.
  const press = (name: string) => settings.getByRole("button", { name, exact: true }).last().click();

  await press("模型配置");
  await press("添加模型");
  await field("供应商名称").fill("墨池");
  // Nothing is expected to listen on this port, so the refresh fails at the connection and not
  // over the key.
  await field("Base URL").fill("http://127.0.0.1:9");
  await field("API Key").fill("sk-entered");
  await press("刷新模型列表");
  await settings.getByText("连不上服务器，请检查地址和网络").waitFor();
  // The address of the chat endpoint itself is given here, and the model list must still be found
  // from it. The three models are those the server was started with.
  await field("Base URL").fill(`${server.address}/v1/chat/completions`);
  await press("刷新模型列表");
  await settings.getByText("已获取 3 个模型。").waitFor();
  await settings.getByRole("checkbox", { name: "writer-large" }).click();

  await field("Base URL").fill(server.address.replace("http://", ""));
  await press("应用");
  await settings.getByText("地址不完整").waitFor();
  const providers = settings.getByRole("region", { name: "供应商", exact: true });
  await expect.poll(() => providers.getByRole("button", { name: /墨池/ }).count()).toBe(0);
  expect(await field("API Key").inputValue(), "the draft keeps what was typed").toBe("sk-entered");
  await field("Base URL").fill(server.address);
  await press("应用");
  await settings.getByRole("button", { name: "删除模型" }).waitFor();

  await press("Agent");
  // A stored model is not enough for this test: it is chosen for the conversation here, and the
  // request at the end must name it.
  await settings.getByRole("combobox", { name: "对话·引导" }).click();
  await page.getByRole("option", { name: "墨池 - writer-large" }).click();
  await page.keyboard.press("Escape");
  await settings.waitFor({ state: "hidden" });

  server.answer(() => "潮水退了，灯还亮着。");
  await page.getByRole("button", { name: "新建项目" }).click();
  // The name is typed without clicking a field, so the new project's input must have taken the
  // focus.
  await page.keyboard.type("雾港引灯人");
  await page.keyboard.press("Enter");
  await page.getByPlaceholder("向 Agent 提问").fill("写一句开头。");
  await page.getByPlaceholder("向 Agent 提问").press("Enter");
  await page.getByRole("log").getByText("潮水退了，灯还亮着。").first().waitFor();
  // Finds the first chat request, passing over requests to other endpoints such as those for the
  // model list. Its key must be the one typed before the rejected attempts.
  const asked = server.requests.find(({ endpoint }) => endpoint === "chat");
  expect(asked?.body.model).toBe("writer-large");
  expect(asked?.headers.authorization).toBe("Bearer sk-entered");
});
