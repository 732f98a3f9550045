/*
 * Plays random sequences of edits against the built application and compares the files on disk
 * with a model of them in memory. `openProject` puts the files into a fresh project, and the steps
 * that edit change both the window or the disk and `expected`, which has to stay in agreement with
 * them. All runs share one application and one project, as well as `expected`, `shown` and
 * `typed`, so a run begins with whatever the run before it left behind.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import fc from "fast-check";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication } from "/work/main/tests/support/built-application";

/**
 * The whole text is compared, so what nobody typed has to survive too: front matter, wide-space
 * indents, `*` bullets, the unclosed `~~~` and the YAML indentation. An editor that wrote its own
 * style of Markdown back would fail here.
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
  // Registered before any other step, so the process ends even when the set-up below fails
  // halfway.
  onTestFinished(application.kill);
  const { page, home } = application;
  await page.evaluate(async () => {
    const { loadUserPreferences, saveUserPreferences } = window.brimelDesktop;
    await saveUserPreferences({ ...(await loadUserPreferences()), locale: "zh-CN" });
  });
  // The labels looked for from here on are Chinese, so the locale is saved first and the page then
  // starts anew with it.
  await page.reload();
  await page.getByRole("button", { name: "新建项目" }).click();
  await page.keyboard.type("长夜");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "资源管理器" }).waitFor();
  const folder = join(home, "Documents", "Tessary", "长夜", "chapters");
  mkdirSync(folder, { recursive: true });
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  const onDisk = (name: string) => readFileSync(join(folder, name), "utf8");
  return { page, folder, onDisk };
}

async function show(page: Page, name: string) {
  await page.keyboard.press("Control+P");
  await page.getByPlaceholder("搜索文件...").fill(name);
  await page.getByRole("option", { name }).click();
  await editor(page, name).waitFor();
}

const editor = (page: Page, name: string) => page.getByRole("textbox", { name, exact: true });

test("whatever the order of keys, pauses, saves, tabs and changes from outside, the files hold what was typed", async () => {
  const { page, folder, onDisk } = await openProject(FILES);
  const devTools = await page.context().newCDPSession(page);
  const expected: Record<FileName, string> = { ...FILES };
  let shown: FileName = "001.md";
  // Counts up through all runs and is never set back, so no two steps insert the same character.
  // From 0x4e00, one `type` step inserts 4e00, 4e01 and 4e02 and leaves 4e03 for the next.
  let typed = 0x4e00;

  const write = (text: string) => {
    // New text goes before the trailing white space, where the caret stands after `toEnd`. "钟。\n"
    // with "一" typed becomes "钟。一\n". The pattern also matches nothing at all, so a text without a
    // last line end simply grows at its end.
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
      // Each composition replaces the one before, as with an input method, and `insertText` then
      // puts the character in its place. Only that character enters `expected`, so Latin letters
      // left in the file make the test fail.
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
      // Goes round the files: index 2 plus 1, modulo 3, is 0 again. Nothing is saved first, so the
      // tab may change while an edit is still pending.
      shown = names[(names.indexOf(shown) + 1) % names.length] ?? shown;
      await show(page, shown);
      await editor(page, shown).focus();
    },
    async changeOutside() {
      await page.keyboard.press("Control+S");
      // The outside text is built from `expected`, so the disk must have caught up first.
      // Otherwise a late save could overwrite the change.
      await expect.poll(() => onDisk(shown)).toBe(expected[shown]);
      await page.waitForTimeout(1_000); // the application has heard of its own save by then
      const text = String.fromCharCode(typed++);
      // Puts a new first line before the text and drops front matter, which would no longer stand
      // at the start: "---\norder: 1\n---\n\n# 潮信" becomes "X\n# 潮信". Later changes find none and
      // just add their line.
      expected[shown] = `${text}\n${expected[shown].replace(/^---[\s\S]*?---\n\n/, "")}`;
      writeFileSync(join(folder, shown), expected[shown]);
      // The next step may type at once, so the editor must show the new text before this one ends.
      await expect.poll(() => editor(page, shown).textContent()).toContain(text);
      await editor(page, shown).focus();
    },
  };
  await show(page, shown);
  await editor(page, shown).focus();

  // Of 13 parts, `type` has 6, `changeOutside` has 1, and the four names in the middle share 6,
  // which is 1.5 each.
  const step = fc.oneof(
    { weight: 6, arbitrary: fc.constant("type" as const) },
    { weight: 6, arbitrary: fc.constantFrom("compose", "wait", "save", "turn") },
    { weight: 1, arbitrary: fc.constant("changeOutside" as const) },
  );
  // `endOnFailure` stops at the first failing order without shrinking it. A shorter order would
  // start from the state that the failure left, and so prove nothing.
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 10, maxLength: 25 }), async (order) => {
      for (const next of order) await steps[next as keyof typeof steps]();
      await page.keyboard.press("Control+S");
      // The last save is pressed with one file shown, yet all are compared, so edits in the tabs
      // left earlier must have reached the disk as well.
      for (const name of Object.keys(FILES) as FileName[]) await expect.poll(() => onDisk(name)).toBe(expected[name]).catch((e) => { console.log("FAILED", JSON.stringify(order), JSON.stringify(onDisk(name).slice(-30)), JSON.stringify(expected[name].slice(-30))); throw e; });
    }),
    { numRuns: 30, endOnFailure: true },
  );
});

