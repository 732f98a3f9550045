/*
 * Starts the built application twice on one temporary home directory and compares the second
 * window with how the first was left. The first run creates a project, changes the view and moves
 * a column's edge; after a normal close, the second must show the same view and edge, and the
 * project must still be reachable from the 文件 button.
 */
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { createProject } from "../support/project-in-window";

const page = (window: Page, name: string) =>
  window.getByRole("navigation", { name: "Main Navigation" }).getByRole("button", { name });

test("a work that is begun in the window comes up again at the next start, as it was left", async () => {
  const home = temporaryHome();
  // Vitest runs these hooks in reverse order, so the applications registered later are stopped
  // before their home is removed.
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));

  const first = await startBuiltApplication({ home });
  onTestFinished(first.kill);
  await createProject(first.page, "雾港引灯人");
  await page(first.page, "大纲").click();
  expect(existsSync(join(home, "Documents", "Tessary", "雾港引灯人", "project.yaml"))).toBe(true);

  const handle = first.page.getByRole("separator", { name: "项目栏宽度" });
  await handle.press("Shift+ArrowRight");
  const { x } = (await handle.boundingBox()) ?? {};
  await first.close();

  const second = await startBuiltApplication({ home });
  onTestFinished(second.kill);
  await expect.poll(() => page(second.page, "大纲").getAttribute("aria-current")).toBe("page");
  expect(await second.page.getByRole("separator", { name: "项目栏宽度" }).boundingBox()).toMatchObject({ x });

  await second.page.getByRole("button", { name: "文件", exact: true }).click();
  await second.page.keyboard.press("ArrowUp");
  await second.page.keyboard.press("Enter");
  await second.page.getByRole("button", { name: /雾港引灯人/ }).waitFor();
});
