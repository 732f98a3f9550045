/*
 * Closes the window right after typing and checks what reached the disk. The first run must save a
 * chapter before it exits with 0, and the second must show that text. Then a plain file takes the
 * place of the chapters folder, so saving fails and closing has to ask; once the folder is back,
 * the text must be saved without further typing. At the end, two project fields are left in
 * different ways and looked up in project.yaml.
 */
import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { createProject } from "../support/project-in-window";

/**
 * The page may vanish while the call is still running, so its rejection is swallowed; callers
 * judge by the exit code or by the question that appears.
 */
const closeWindow = (page: Page) => page.evaluate(() => window.brimelDesktop.close()).catch(() => undefined);
const editor = (page: Page) => page.getByRole("textbox", { name: "001.md" });

test("what was typed last is on the disk after the window closes, and a save that fails keeps it open", async () => {
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const first = await startBuiltApplication({ home });
  onTestFinished(first.kill);
  await createProject(first.page, "长夜");
  await first.page.getByRole("contentinfo").getByText("总览").waitFor();
  const folder = join(home, "Documents", "Tessary", "长夜");
  const chapter = join(folder, "chapters", "001.md");
  await first.page.evaluate((path) => window.brimelDesktop.writeFile(path, "雨停了。"), chapter);

  await first.page.keyboard.press("Control+P");
  await first.page.keyboard.type("001");
  await first.page.getByRole("option", { name: "001.md" }).click();
  await editor(first.page).press("Control+End");
  await first.page.keyboard.type("她还站在桥上。");
  await closeWindow(first.page);
  expect(await first.exited).toBe(0);
  expect(readFileSync(chapter, "utf8")).toBe("雨停了。她还站在桥上。");

  const second = await startBuiltApplication({ home });
  onTestFinished(second.kill);
  expect(await editor(second.page).textContent()).toBe("雨停了。她还站在桥上。");

  // No file can be written where its folder is none.
  const elsewhere = join(home, "elsewhere");
  renameSync(join(folder, "chapters"), elsewhere);
  writeFileSync(join(folder, "chapters"), "");
  await editor(second.page).press("Control+End");
  await second.page.keyboard.type("灯灭了。");
  await closeWindow(second.page);
  const question = second.page.getByRole("alertdialog");
  await question.getByText("还没有存进文件：001.md。").waitFor();
  // Closing again while the question is open must not end the program. The click below also fails
  // if a second dialog offers the same button, since a Playwright locator must match one element.
  await closeWindow(second.page);
  await question.getByRole("button", { name: "取消" }).click();
  expect(await editor(second.page).textContent()).toBe("雨停了。她还站在桥上。灯灭了。");

  rmSync(join(folder, "chapters"));
  renameSync(elsewhere, join(folder, "chapters"));
  // As soon as the disk takes it, and without a word from the author.
  await second.page.getByText("已保存").waitFor();
  expect(readFileSync(chapter, "utf8")).toBe("雨停了。她还站在桥上。灯灭了。");

  // Fields that take what was typed when they are left.
  const typeInto = async (name: string, text: string) => {
    await second.page.getByRole("button", { name: "总览", exact: true }).click();
    await second.page.getByRole("textbox", { name }).fill(text);
  };
  await second.page.keyboard.press("Control+W");
  await typeInto("世界规则", "死去的人不会回来");
  // The focus is still in the field here: this one is left by a shortcut that brings the editor
  // back, the next one by closing the window.
  await second.page.keyboard.press("Control+Shift+T");
  await editor(second.page).waitFor();
  await typeInto("题材标签", "悬疑");
  await closeWindow(second.page);
  expect(await second.exited).toBe(0);
  const plan = readFileSync(join(folder, "project.yaml"), "utf8");
  expect([plan.includes("死去的人不会回来"), plan.includes("悬疑")]).toEqual([true, true]);
});
