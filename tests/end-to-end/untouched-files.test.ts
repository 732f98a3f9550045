/*
 * Edits a project of 300 chapters through the window of the built application and compares the
 * whole folder with a copy read beforehand. Each edit that should last has its counterpart in
 * expected, which starts as that copy, so a file nobody typed in fails the comparison if a single
 * character of it has changed. After the last edit the window is closed at once, so everything has
 * to be written by the time the process ends.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { editorOf, openFile, openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";

test("after a day of work every file holds what was typed there, and is otherwise the same to the byte", async () => {
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const folder = join(home, "Documents", "Tessary", "雾江灯谱");
  const { novel } = makeSampleProject({ folder, chapters: 300, charactersPerChapter: 800 });
  const chapters = novel?.chapters.map(({ sections }) => sections[0]?.content_file ?? "") ?? [];
  const [plain = "", fromWindows = "", changedOutside = "", last = ""] = [3, 75, 120, 200].map((at) => chapters[at]);
  mkdirSync(join(folder, "札记"));
  const notes = "札记/小注.md";
  // Lines without a blank one between them, and a name in each of thousands.
  writeFileSync(join(folder, notes), "林晚提灯。\n她走了。\n\n* 灯\n* 油\n");
  const long = "札记/长稿.md";
  writeFileSync(join(folder, long), "　　林晚走过第三座桥，[灯]还亮着。\n\n* * *\n\n".repeat(3000));
  // Read before the application starts, so that anything it rewrites just by opening the project
  // counts as a difference.
  const before = filesIn(folder);

  const { page, kill, exited } = await startBuiltApplication({ home });
  onTestFinished(kill);
  await openProject(page, folder);
  await page.getByRole("contentinfo").waitFor();

  await write(page, plain, "灯亮了。");
  await write(page, fromWindows, "灯灭了。");
  await write(page, notes, "火。");
  // The caret sits behind 火。, in a paragraph of its own after the list. Three lines up pass 油 and
  // 灯 and reach 她走了。, and the shortcut must leave text and caret as they are, since the expected
  // notes have 雨停了。 right there.
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("End");
  await page.keyboard.press("Control+Shift+S");
  await page.keyboard.type("雨停了。");

  await openFile(page, long);
  await editorOf(page, long).press("Control+h");
  await page.getByRole("textbox", { name: "查找" }).fill("林晚");
  await page.getByRole("textbox", { name: "替换" }).fill("林晚秋");
  // The text's own menu would paste into the text.
  await page.getByRole("textbox", { name: "替换" }).dispatchEvent("contextmenu");
  expect(await page.getByRole("menu").count()).toBe(0);
  await page.getByRole("button", { name: "全部替换" }).click();
  await expect.poll(() => readFileSync(join(folder, long), "utf8")).toBe(before[long]?.replaceAll("林晚", "林晚秋"));
  // One undo has to take back all 3000 replacements: expected keeps this file as it was before.
  await editorOf(page, long).press("Control+z");

  // The author goes on writing while another program adds a line.
  await openFile(page, changedOutside);
  await editorOf(page, changedOutside).press("Control+End");
  writeFileSync(join(folder, changedOutside), `${before[changedOutside]}船到了。\n`);
  await expect.poll(() => editorOf(page, changedOutside).textContent()).toContain("船到了。");
  // The caret must stay where the old text ended: the expected order is 又走了。 first and then the
  // added line 船到了。
  await page.keyboard.type("又走了。");

  // Under Linux the middle button also pastes what was selected last, into whatever has the keyboard.
  await editorOf(page, changedOutside).getByRole("paragraph").first().dblclick();
  await page.keyboard.press("End");
  await page.getByRole("tab", { name: basename(plain) }).click({ button: "middle" });
  await page.getByRole("tab", { name: basename(plain) }).waitFor({ state: "detached" });

  await page.getByRole("treeitem", { name: "札记" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "重命名" }).click();
  await page.keyboard.type("旧札记");
  await page.keyboard.press("Enter");
  await page.getByRole("treeitem", { name: "旧札记" }).waitFor();

  await write(page, last, "她关上了窗。");
  await page.evaluate(() => window.brimelDesktop.close()).catch(() => undefined);
  expect(await exited).toBe(0);

  // Puts the text in front of the trailing line ends and keeps those as they were: 甲。\r\n with 乙。
  // becomes 甲。乙。\r\n.
  const typedAtEnd = (file: string, text: string) => before[file]?.replace(/(\r?\n)*$/, `${text}$&`);
  const expected: Record<string, string | undefined> = {
    ...before,
    [plain]: typedAtEnd(plain, "灯亮了。"),
    [fromWindows]: typedAtEnd(fromWindows, "灯灭了。"),
    [changedOutside]: `${typedAtEnd(changedOutside, "又走了。")}船到了。\n`,
    [last]: typedAtEnd(last, "她关上了窗。"),
    [notes]: "林晚提灯。\n她走了。雨停了。\n\n* 灯\n* 油\n\n火。\n",
  };
  // The notes are still open when their folder is renamed, so a save to the old path would show up
  // as a file too many.
  const renamed = Object.entries(expected).map(([file, text]) => [file.replace(/^札记\//, "旧札记/"), text]);
  expect(differences(Object.fromEntries(renamed), filesIn(folder))).toEqual({});
});

/** By their path in the project. The document keeps count of words and savings, and hidden folders are the system's own. */
function filesIn(folder: string): Record<string, string> {
  // The dot is looked for at the start of the path from the project folder, so a hidden file
  // further down is compared like the others.
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((file) => !file.startsWith(".") && file !== "project.yaml" && statSync(join(folder, file)).isFile())
    .map((file) => [file, readFileSync(join(folder, file), "utf8")]);
  return Object.fromEntries(files);
}

/**
 * Goes through the names of both sides, so a file that is missing and one that is new both appear,
 * with undefined where there is no text.
 */
function differences(expected: Record<string, string | undefined>, found: Record<string, string | undefined>) {
  const files = [...Object.keys(expected), ...Object.keys(found)].filter((file) => expected[file] !== found[file]);
  return Object.fromEntries(files.map((file) => [file, { expected: expected[file], found: found[file] }]));
}

async function write(page: Page, file: string, text: string) {
  await openFile(page, file);
  await editorOf(page, file).press("Control+End");
  await page.keyboard.type(text);
}
