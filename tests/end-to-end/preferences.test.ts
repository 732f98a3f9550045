/*
 * Starts the built application twice on one home folder and checks that what was chosen in the
 * settings dialog is still in force after a restart. The preferences file is written before the
 * first start, the first run changes it by clicks alone, and the second run is judged by the root
 * element of its window. The first run has to be closed before the second opens the same home.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";

test("the window comes up as the author has set it, and preferences that it does not show stay", async () => {
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const file = join(home, ".brimel", "user", "preferences.yaml");
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "locale: zh-CN\nbudgetHardCny: 40\nwallpaperUrl: brimel-file:///lamp.png\n");

  const first = await startBuiltApplication({ home });
  onTestFinished(first.kill);
  await first.page.getByRole("button", { name: "视图" }).click();
  await first.page.getByRole("menuitem", { name: "设置" }).click();
  const settings = first.page.getByRole("dialog");
  for (const choice of ["深色", "外观", "特大", "130%", "通用", "English"]) {
    await settings.getByRole("button", { name: choice, exact: true }).click();
  }
  // The English label shows that the change of language has arrived, so closing does not overtake
  // the last click.
  await settings.getByRole("button", { name: "Appearance" }).waitFor();
  await first.close();

  const { page, kill } = await startBuiltApplication({ home });
  onTestFinished(kill);
  await page.getByRole("button", { name: "New Project" }).waitFor();
  const look = () =>
    page.evaluate(() => {
      const { dataset, lang, style } = document.documentElement;
      return {
        ...dataset,
        lang,
        scale: devicePixelRatio.toFixed(1),
        font: style.getPropertyValue("--reading-font-scale"),
      };
    });
  // The whole dataset is spread into the result, so one attribute too many on the root element
  // fails the comparison as well.
  expect(await look()).toEqual({ theme: "dark", wallpaper: "on", lang: "en-US", scale: "1.3", font: "1.3" });
  expect(readFileSync(file, "utf8")).toContain("budgetHardCny: 40\n");

  // An init script runs before the page's own scripts on the reload, so the observer catches the
  // theme at the moment the first button is drawn.
  await page.addInitScript(() => {
    const drawing = new MutationObserver(() => {
      if (!document.querySelector("#root button")) return;
      drawing.disconnect();
      document.documentElement.dataset.firstTheme = document.documentElement.dataset.theme;
    });
    drawing.observe(document, { childList: true, subtree: true });
  });
  await page.reload();
  await page.getByRole("button", { name: "New Project" }).waitFor();
  // Not for a moment does it dazzle whoever writes in the dark.
  expect(await look()).toMatchObject({ firstTheme: "dark" });
});
