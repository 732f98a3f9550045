/*
 * Walks through a new author's first session in one window: a question without a model, the
 * settings, a retry, a character card and a chapter opened by keyboard. After many steps the test
 * types without clicking a field first, so a missing focus makes the text go astray and a later
 * check fail.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication } from "../support/built-application";
import { startModelServer } from "../support/model-server";
import { createProject } from "../support/project-in-window";

test("each step of an author's first hour leads to the next, and the keyboard is there already", async () => {
  const server = await startModelServer({ models: ["writer-large"] });
  onTestFinished(server.close);
  const { page, home, kill } = await startBuiltApplication();
  onTestFinished(kill);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  await createProject(page, "雾港引灯人");

  // This message fails for want of a model. 重试 sends it again below, once a model has been added.
  await press("我想到一个人物");
  await page.getByRole("alert").getByText("还没有模型").waitFor();
  await press("添加模型");
  const settings = page.getByRole("dialog", { name: "设置" });
  await settings.getByRole("button", { name: "添加模型" }).last().click();
  await settings.getByRole("textbox", { name: "供应商名称" }).fill("墨池");
  await settings.getByRole("textbox", { name: "Base URL" }).fill(server.address);
  await settings.getByRole("textbox", { name: "API Key" }).fill("sk-entered");
  await settings.getByRole("button", { name: "刷新模型列表" }).click();
  await settings.getByRole("checkbox", { name: "writer-large" }).click();
  await settings.getByRole("button", { name: "应用", exact: true }).last().click();
  await settings.getByRole("button", { name: "删除模型" }).waitFor();
  await page.keyboard.press("Escape");

  const log = page.getByRole("log");
  // The distance from the bottom of the log in pixels: a height of 2000, scrolled by 1500 in a
  // view of 500, gives 0. The check allows less than 2, since scrollTop can be fractional.
  const toEnd = () => log.evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
  // Thirty repeated paragraphs make the reply long enough for scrolling to matter, and the closing
  // words show that it has arrived in full.
  server.answer(({ endpoint }) => (endpoint === "chat" ? `${"她怕黑，也怕灯灭。\n\n".repeat(30)}说完了。` : undefined));
  await press("重试");
  await log.getByText("说完了。").waitFor();
  await page.keyboard.type("再说一遍");
  await page.keyboard.press("Enter");
  await expect.poll(() => log.getByText("说完了。").count()).toBe(2);
  await expect.poll(toEnd).toBeLessThan(2);

  await press("设定");
  await press("手动新建");
  await page.getByRole("menuitem", { name: "新建人物卡" }).click();
  // The name field must have the focus before the typing starts, or the keys would go elsewhere.
  await expect
    .poll(() => page.getByRole("textbox", { name: "名称" }).evaluate((field) => field.matches(":focus")))
    .toBe(true);
  await page.keyboard.type("阿渡");
  await page.keyboard.press("Tab");
  await page.getByRole("tabpanel").getByText("阿渡").waitFor();

  const chapters = join(home, "Documents", "Tessary", "雾港引灯人", "chapters");
  mkdirSync(chapters, { recursive: true });
  // The chapter is written from outside while the application runs, so quick open has to find a
  // file that it did not create.
  writeFileSync(join(chapters, "001.md"), "# 灯\n\n灯灭了。\n");
  const manuscript = page.getByRole("textbox", { name: "001.md" });
  const canWrite = () => expect.poll(() => manuscript.evaluate((text) => text.matches(":focus"))).toBe(true);
  await page.keyboard.press("Control+P");
  await page.keyboard.type("001");
  await page.getByRole("option", { name: "001.md" }).waitFor();
  await page.keyboard.press("Enter");
  await canWrite();
  await page.keyboard.press("Control+F");
  await page.keyboard.type("灭了");
  await page.keyboard.press("Escape");
  await canWrite();
  await page.keyboard.type("亮着");
  // The heading 灯 and the paragraph 灯灭了。 run together in textContent. Leaving the search keeps its
  // match 灭了 selected, so typing 亮着 replaces it and gives 灯灯亮着。
  expect(await manuscript.textContent()).toBe("灯灯亮着。");
});
