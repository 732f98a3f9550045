import { basename } from "node:path";
import type { Page } from "playwright-core";

/** Whatever language this machine speaks. */
export async function speakChinese(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const api = window.brimelDesktop;
    await api.saveUserPreferences({ ...(await api.loadUserPreferences()), locale: "zh-CN" });
  });
  await page.reload();
}

/** Makes a new project as the author does, in a window that speaks Chinese. */
export async function createProject(page: Page, title: string): Promise<void> {
  await speakChinese(page);
  await page.getByRole("button", { name: "新建项目" }).click();
  await page.keyboard.type(title);
  await page.keyboard.press("Enter");
}

/** Opens the project in the folder, whose name is its title, in a window that speaks Chinese. */
export async function openProject(page: Page, folder: string): Promise<void> {
  const title = basename(folder);
  await page.evaluate(
    async ([name = "", localFingerprint = ""]) => {
      await window.brimelDesktop.ensureProjectRegistration({ name, type: "novel", localFingerprint });
    },
    [title, folder],
  );
  await speakChinese(page);
  await page.getByRole("button", { name: title }).first().click();
}
