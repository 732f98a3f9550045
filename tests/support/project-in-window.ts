import { basename } from "node:path";
import type { Locator, Page } from "playwright-core";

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

/** The editor of an open file, by the file's name. */
export const editorOf = (page: Page, file: string): Locator =>
  page.getByRole("textbox", { name: basename(file), exact: true });

/** Opens a file of the project from the keyboard. */
export async function openFile(page: Page, file: string): Promise<void> {
  await page.keyboard.press("Control+P");
  await page.keyboard.type(basename(file));
  await page.getByRole("option", { name: basename(file) }).click();
  await editorOf(page, file).waitFor();
}
