/*
 * Holds conversations in the built application with a local model server whose replies can be
 * slow, break off or stall, and checks that text once shown is not lost. `server.answer` sets how
 * requests are answered from then on: those that offer tools get the reply under test, the others
 * mostly a single word. The tests compare the conversation without its white space, so layout does
 * not matter.
 */
import { rmSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { type ModelServer, startModelServer } from "../support/model-server";
import { createProject } from "../support/project-in-window";
import { storeModelKey } from "../support/stored-model-key";

let home: string;
let server: ModelServer;
let application: RunningApplication;
let page: Page;

beforeEach(async () => {
  home = temporaryHome();
  server = await startModelServer();
  // The key has to be in the home before the application starts there, and it refers to the
  // running server.
  storeModelKey(home, server);
  application = await startBuiltApplication({ home });
  ({ page } = application);
  await createProject(page, "雾港引灯人");
  await composer().waitFor();
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

const composer = () => page.getByPlaceholder("向 Agent 提问");
const conversation = () => page.getByRole("log");
const say = async (text: string) => {
  await composer().fill(text);
  await composer().press("Enter");
};
/** The conversation without its spaces. */
const shown = async () => ((await conversation().textContent()) ?? "").replace(/\s+/g, "");
/**
 * Numbered from 1, each different, so that a missing or misplaced sentence shows in the joined
 * text.
 */
const sentences = (count: number) => Array.from({ length: count }, (_, at) => `第${at + 1}盏灯亮了。`);

test("a reply grows while the author looks elsewhere, and no sentence of it is missing when they come back", async () => {
  const reply = sentences(40);
  // Sent in forty pieces with pauses, so the reply is still under way when the author opens
  // another conversation.
  server.answer(({ body }) => (body.tools ? { text: reply, pauseMs: 60 } : "灯"));
  await say("写一段点灯的。");
  await expect.poll(shown).toContain(reply.slice(0, 3).join(""));
  expect(await shown()).toContain("写一段点灯的。");

  await page.getByRole("button", { name: "新建对话" }).click();
  await expect.poll(shown).toContain("想写点什么？");
  await composer().fill("这是另一件事");
  await page.getByRole("button", { name: "历史记录", exact: true }).click();
  await page.getByRole("button", { name: /条消息/ }).click();
  expect(await composer().inputValue(), "the draft survives the history").toBe("这是另一件事");
  // All forty sentences must stand in one unbroken row, including those that came while another
  // conversation was shown.
  await expect.poll(shown).toContain(reply.join(""));
  await expect.poll(() => page.getByRole("button", { name: "发送" }).isEnabled()).toBe(true);
});

test("what a dying provider has sent stays, and the message goes again at a press", async () => {
  const reply = sentences(6).join("");
  // Each of these sentences has seven characters, so the connection breaks after the second one.
  // The check below asks for the first ten.
  server.answer(({ body }) =>
    body.tools ? { text: reply, breakOff: { afterCharacters: 14, how: "connection-lost" } } : "灯",
  );
  await say("写一段点灯的。");
  const retry = conversation().getByRole("button", { name: "重试" });
  await retry.waitFor();
  expect(await shown()).toContain(reply.slice(0, 10));

  server.answer(() => reply);
  await retry.click();
  await expect.poll(shown).toContain(reply);
  // Three parts mean that the message stands there twice: as first sent and as sent again.
  expect((await shown()).split("写一段点灯的。")).toHaveLength(3);
});

test("what has come of a reply stays when the author stops it", async () => {
  const reply = sentences(40);
  const begun = reply.slice(0, 3).join("");
  // However late the author presses the button, the rest has not come.
  const breakOff = { afterCharacters: begun.length, how: "stalled" } as const;
  server.answer(({ body }) => (body.tools ? { text: reply, breakOff } : "灯"));
  await say("写一段点灯的。");
  await expect.poll(shown).toContain(begun);
  await page.getByRole("button", { name: "停止" }).click();
  // The button for sending returns when the stopped reply has been wound up. The text is checked
  // again after that.
  await page.getByRole("button", { name: "发送" }).waitFor();
  await expect.poll(shown).toContain(begun);
  server.answer(({ body }) => (body.tools ? { text: reply } : "灯"));
  await say("接着写。");
  await expect.poll(shown).toContain(reply.join(""));
  // The first sentence occurs twice, in the stopped reply and in the full one, so the later reply
  // has not replaced the earlier.
  expect((await shown()).split(reply[0] ?? "")).toHaveLength(3);
});
