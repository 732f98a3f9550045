/*
 * Types into the editors of the built application and checks the files on disk against the texts
 * they should hold. In the first test a step that changes text does so in the window and in
 * expected alike. The application runs on through all generated orders, so expected, shown and
 * typed carry over from one order to the next and must not be reset in between. The second test
 * checks search and replace against texts written out in full.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import fc from "fast-check";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication } from "../support/built-application";
import { createProject, editorOf, openFile } from "../support/project-in-window";

/**
 * Markdown that could be spelled another way, such as underscores for emphasis, stars for lists
 * and indents of full-width spaces, so that tidying on save would show. The ~~~ block is not
 * closed, and what is typed at the end of 002.md falls inside it.
 */
const FILES = {
  "001.md": "---\norder: 1\n---\n\n# 潮信\n\n　　他走了。\n　　门开着。\n\n_她_没有回头。\n",
  "002.md": "* 灯\n* 油\n\n~~~\n\n雾港没有钟。\n",
  "notes.yaml": "name: 灯\nlist:\n  - 油\n",
};
type FileName = keyof typeof FILES;

/** A project with these files, open in the window. */
async function openProject(files: Record<string, string>) {
  const application = await startBuiltApplication();
  onTestFinished(application.kill);
  const { page, home } = application;
  await createProject(page, "长夜");
  await page.getByRole("button", { name: "资源管理器" }).waitFor();
  const folder = join(home, "Documents", "Tessary", "长夜", "chapters");
  mkdirSync(folder, { recursive: true });
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  const onDisk = (name: string) => readFileSync(join(folder, name), "utf8");
  return { page, folder, onDisk };
}

test("whatever the order of keys, pauses, saves, tabs and changes from outside, the files hold what was typed", async () => {
  const { page, folder, onDisk } = await openProject(FILES);
  const devTools = await page.context().newCDPSession(page);
  const expected: Record<FileName, string> = { ...FILES };
  let shown: FileName = "001.md";
  // Each typed character is the next one from U+4E00 on, so a lost, doubled or misplaced one can
  // be told from the rest: a first type step gives 一丁丂.
  let typed = 0x4e00;

  const write = (text: string) => {
    // Text goes in front of the trailing white space, as it does in the editor: 油 and a line end
    // with 一 becomes 油一 and the same line end.
    const end = /\s*$/.exec(expected[shown])?.[0] ?? "";
    expected[shown] = expected[shown].slice(0, expected[shown].length - end.length) + text + end;
  };
  const toEnd = async () => {
    await page.keyboard.press("Control+End");
    // The source editor also shows the line behind the last line end.
    if (shown === "notes.yaml") await page.keyboard.press("ArrowLeft");
  };
  const steps = {
    async type() {
      const text = String.fromCharCode(typed++, typed++, typed++);
      await toEnd();
      await page.keyboard.type(text);
      write(text);
    },
    async compose() {
      const text = String.fromCharCode(typed++);
      await toEnd();
      // The letters of an unfinished input must leave no trace: the character inserted afterwards
      // is all that goes into expected.
      for (const keys of ["d", "de", "deng"]) {
        await devTools.send("Input.imeSetComposition", {
          text: keys,
          selectionStart: keys.length,
          selectionEnd: keys.length,
        });
      }
      await devTools.send("Input.insertText", { text });
      write(text);
    },
    wait: () => page.waitForTimeout(250),
    save: () => page.keyboard.press("Control+S"),
    async turn() {
      const names = Object.keys(FILES) as FileName[];
      shown = names[(names.indexOf(shown) + 1) % names.length] ?? shown;
      await openFile(page, shown);
      await editorOf(page, shown).focus();
    },
    async changeOutside() {
      await page.keyboard.press("Control+S");
      await expect.poll(() => onDisk(shown)).toBe(expected[shown]);
      await page.waitForTimeout(1_000); // the application has heard of its own save by then
      const text = String.fromCharCode(typed++);
      // Front matter has to open a file, so it is dropped before a new first line is added. 001.md
      // then starts with the new character and # 潮信, while a text without front matter just gets
      // the line.
      expected[shown] = `${text}\n${expected[shown].replace(/^---[\s\S]*?---\n\n/, "")}`;
      writeFileSync(join(folder, shown), expected[shown]);
      await expect.poll(() => editorOf(page, shown).textContent()).toContain(text);
      await editorOf(page, shown).focus();
    },
  };
  await openFile(page, shown);
  await editorOf(page, shown).focus();

  // Weights out of 13: type gets 6, the four in the middle share 6, and a change from outside
  // comes once in 13 on average.
  const step = fc.oneof(
    { weight: 6, arbitrary: fc.constant("type" as const) },
    { weight: 6, arbitrary: fc.constantFrom("compose", "wait", "save", "turn") },
    { weight: 1, arbitrary: fc.constant("changeOutside" as const) },
  );
  // Stopping at the first failure skips shrinking, which would replay shorter orders on an
  // application that has already moved on.
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 10, maxLength: 25 }), async (order) => {
      for (const next of order) await steps[next as keyof typeof steps]();
      await page.keyboard.press("Control+S");
      for (const name of Object.keys(FILES) as FileName[]) await expect.poll(() => onDisk(name)).toBe(expected[name]);
    }),
    { numRuns: 5, endOnFailure: true },
  );
});

test("searching never changes a text, and replacing is taken back in one step", async () => {
  const chapter = "# 一\n\n林晚来了。\n林晚走了。\n\n**林晚**说。\n";
  const { page, onDisk } = await openProject({ "001.md": chapter, "notes.yaml": "name: lamp\nlist: lamp\n" });
  const saved = async (name: string) => {
    await page.keyboard.press("Control+S");
    // The text may be expected unchanged, so there is nothing to poll for and a fixed wait has to
    // do.
    await page.waitForTimeout(300);
    return onDisk(name);
  };
  const count = page.getByRole("search").locator("[aria-live]");
  const find = async (name: string, query: string) => {
    await openFile(page, name);
    await editorOf(page, name).focus();
    await page.keyboard.press("Control+h");
    await page.keyboard.type(query);
  };

  await find("notes.yaml", "lamp");
  expect(await count.textContent()).toBe("1/2");
  await editorOf(page, "notes.yaml").focus();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("more: lamp and lamp");
  expect([await saved("notes.yaml"), await count.textContent()]).toEqual([
    "name: lamp\nlist: lamp\nmore: lamp and lamp",
    "1/4",
  ]);

  await find("001.md", "林晚");
  await page.getByPlaceholder("替换...").fill("林晚秋");
  await page.getByRole("button", { name: "替换", exact: true }).click();
  await page.getByRole("button", { name: "替换", exact: true }).click();
  expect(await saved("001.md")).toBe("# 一\n\n林晚秋来了。\n林晚秋走了。\n\n**林晚**说。\n");
  // The query is still 林晚, which also matches inside 林晚秋: the first two places become 沈秋 and the
  // third 沈.
  await page.getByPlaceholder("替换...").fill("沈");
  await page.getByRole("button", { name: "全部替换" }).click();
  expect(await saved("001.md")).toBe("# 一\n\n沈秋来了。\n沈秋走了。\n\n**沈**说。\n");
  await editorOf(page, "001.md").focus();
  // Two single replacements and one of all make three steps.
  for (const _step of [1, 2, 3]) await page.keyboard.press("Control+Z");
  expect(await saved("001.md")).toBe(chapter);
});
