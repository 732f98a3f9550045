/*
 * Drives the built application in its window and checks where typed keys end up: in which file and
 * at which caret, after changes of view, dialogs, reloads and splits. Each test has openBook lay
 * out a fresh home with a sample book, works the window through Playwright, and takes the files on
 * disk as the outcome. No test presses a key for saving; they poll the disk until the editor's own
 * saving has caught up. Steps build on one another, so the text expected at one point is where the
 * next step starts.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { editorOf, openFile, openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";

/**
 * Each paragraph is a different numeral, so a locator or a `replace` meets just one of them.
 */
const chapter = "一。\n\n二。\n\n三。\n\n四。\n";
const other = "settings/小注.md";

/**
 * The given files overwrite or join the sample book before the application starts. Callbacks of
 * onTestFinished run in reverse order, so the application is killed before its home is removed,
 * and the home goes even if the start fails.
 */
async function openBook(files: Record<string, string>) {
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const folder = join(home, "Documents", "Tessary", "雾江灯谱");
  makeSampleProject({ folder, chapters: 3, charactersPerChapter: 300 });
  for (const [file, text] of Object.entries(files)) writeFileSync(join(folder, file), text);
  const { page, kill } = await startBuiltApplication({ home });
  onTestFinished(kill);
  await openProject(page, folder);
  await page.getByRole("contentinfo").waitFor();
  const read = (file: string) => readFileSync(join(folder, file), "utf8");
  // `write` goes straight to the disk, past the application, as another program would.
  return { page, read, write: (file: string, text: string) => writeFileSync(join(folder, file), text) };
}

// The second file ends in an HTML comment. Since whole files are compared below, that comment has
// to survive each save as it was.
test.each([
  ["a chapter", "chapters/001.md", chapter],
  ["a file as it stands", "settings/原文.md", `${chapter}\n<!-- 待查 -->\n`],
])("the author goes on in %s where they left it, and takes back only their own words", async (_name, file, text) => {
  const { page, read, write } = await openBook({ [file]: text, [other]: "注" });
  // Opened first, so that there is a second tab for Control+Tab to go to and return from.
  await openFile(page, other);
  await openFile(page, file);
  // The click puts the caret into the third paragraph. End and Shift+Home then select its line,
  // and Backspace empties it.
  await editorOf(page, file).getByText("三。").click();
  await page.keyboard.press("End");
  await page.keyboard.press("Shift+Home");
  await page.keyboard.press("Backspace");
  // The deletion has to be on disk before the outside change below, which is built from what the
  // disk holds at that moment.
  await expect.poll(() => read(file)).not.toContain("三。");

  // A look at the outline and at another file. Somebody else writes meanwhile.
  await page.getByRole("button", { name: "大纲" }).first().click();
  await page.getByRole("heading", { name: "故事核心" }).waitFor();
  // The foreign words go into the first paragraph, away from the author's caret in the third.
  write(file, read(file).replace("一。", "一，别人改过。"));
  await page.keyboard.press("Control+Tab");
  await page.keyboard.press("Control+Tab");
  // The undo must come after the foreign words have reached the editor. Otherwise it would not
  // show that they are left alone.
  await expect.poll(() => editorOf(page, file).textContent()).toContain("别人改过");
  // No click comes before this key: returning to the tab must have given the editor the keyboard.
  // The undo brings back "三。" and keeps "别人改过".
  await page.keyboard.press("Control+z");
  // Whatever the undo has selected, the caret now stands behind "三。".
  await page.keyboard.press("End");
  // A dialog gives the keyboard back, and the next key comes at once.
  await page.keyboard.press("Control+P");
  await page.keyboard.press("Escape");
  await page.keyboard.type("又三。");
  // For the chapter this is "一，别人改过。", "二。", "三。又三。" and "四。": the undone deletion, the new words
  // and the foreign change together.
  const written = text.replace("三。", "三。又三。").replace("一。", "一，别人改过。");
  await expect.poll(() => read(file)).toBe(written);

  // Words that are saved nowhere come back after the text from the disk has replaced them.
  await page.keyboard.type("还没存。");
  // Built from `written`, which lacks "还没存。", so the disk and the editor now disagree and the
  // author is asked to reload.
  write(file, written.replace("四。", "别人的四。"));
  await page.getByRole("button", { name: "重新加载" }).click();
  await expect.poll(() => editorOf(page, file).textContent()).not.toContain("还没存。");
  await editorOf(page, file).press("Control+z");
  await page.keyboard.type("现在存了。");
  // One undo takes back the whole reload: "还没存。" returns, and "别人的四。" gives way to "四。" again. The
  // caret is back too, so the last words follow directly.
  await expect.poll(() => read(file)).toBe(written.replace("又三。", "又三。还没存。现在存了。"));
});

test("no key goes into a text that the author has turned away from", async () => {
  const [left, right] = ["chapters/001.md", "chapters/002.md"];
  const { page, read } = await openBook({ [left]: chapter, [right]: chapter, [other]: "注\n" });
  await openFile(page, left);
  // The next key may come right behind, before anything is painted.
  const roleAtNextKey = await page.evaluate(() => {
    // A message between ports arrives as a task of its own, right after the current one and
    // without waiting for a frame. That is as early as a next key could come.
    const { port1, port2 } = new MessageChannel();
    const nextKey = new Promise<string | null | undefined>((resolve) => {
      port1.onmessage = () => resolve(document.activeElement?.getAttribute("role"));
    });
    // Posted before the key is dispatched, so that work which the key's handlers put off to a
    // later task does not get ahead of it.
    port2.postMessage("");
    const key = { key: "p", ctrlKey: true, bubbles: true, cancelable: true };
    document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", key));
    return nextKey;
  });
  // The keyboard has already moved to the search field, so what is typed next cannot land in the
  // chapter.
  expect(roleAtNextKey).toBe("combobox");
  await page.keyboard.type("小注");
  await page.keyboard.press("Enter");
  await editorOf(page, other).waitFor();
  await page.keyboard.press("Control+End");
  await page.keyboard.type("灯。");
  // Control+End stops before the closing line break, so "注\n" becomes "注灯。\n".
  await expect.poll(() => read(other)).toBe("注灯。\n");
  expect(read(left)).toBe(chapter);

  // Beside each other, the file is closed in which the author writes.
  await page.getByRole("tab", { name: basename(left) }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "向右拆分" }).click();
  await editorOf(page, left).click();
  await page.keyboard.press("Control+w");
  // Typing waits until the closed editor is gone. The keyboard should then have passed to the file
  // that is left, with its caret still behind "灯。".
  await editorOf(page, left).waitFor({ state: "detached" });
  await page.keyboard.type("火。");
  await expect.poll(() => read(other)).toBe("注灯。火。\n");
});

test("in a long chapter the caret reaches every place, and the page stands where it stood", async () => {
  const file = "chapters/001.md";
  // Counted from 0, so the number in a line is its index. The characters around it make it unique:
  // "第7盏" is found neither in "第17盏" nor in "第70盏".
  const lines = Array.from({ length: 1200 }, (_, at) => `第${at}盏灯亮了，她还站在桥上，谁也没有先开口说话。`);
  const { page, read } = await openBook({ [file]: `${lines.join("\n\n")}\n`, [other]: "注" });
  const text = () => read(file).trimEnd().split("\n\n");
  await openFile(page, file);
  // For a fifth of a second after it got the keyboard, the editor takes a caret at the start for a whim of the browser.
  await page.waitForTimeout(250);
  await page.keyboard.press("Control+a");
  // With everything selected, the arrow collapses the selection to its end, behind the last line.
  await page.keyboard.press("ArrowRight");
  await page.keyboard.type("末句。");
  await page.keyboard.press("Control+Home");
  await page.keyboard.type("首句。");
  await page.keyboard.press("Control+f");
  await page.keyboard.type("第7盏");
  await editorOf(page, file).focus();
  // The second search has to replace the words of the first. If they stayed in the field, it would
  // look for "第7盏第600盏" and find nothing.
  await page.keyboard.press("Control+f");
  await page.keyboard.type("第600盏");
  await page.keyboard.press("Escape");
  // Escape leaves the match selected in the text, so these words replace "第600盏".
  await page.keyboard.type("那盏");
  const written = lines.with(0, `首句。${lines[0]}`).with(600, lines[600]?.replace("第600盏", "那盏") ?? "");
  written.push(`${written.pop()}末句。`);
  await expect.poll(text).toEqual(written);

  // What follows sooner is taken back together with the last words.
  await page.waitForTimeout(600);
  await page.keyboard.press("Control+Shift+End");
  await page.keyboard.press("Backspace");
  await expect.poll(text).toEqual([...written.slice(0, 600), "那盏"]);
  await page.keyboard.press("Control+z");
  await expect.poll(text).toEqual(written);

  // Beside the text, the line at this height is meant.
  const place = editorOf(page, file).getByText("那盏");
  await place.scrollIntoViewIfNeeded();
  const line = await place.boundingBox();
  const column = await editorOf(page, file).boundingBox();
  // Eight pixels in from the column's left edge, at half the height of the line. The caret is
  // expected at the line's beginning, so "旁" comes before "那盏".
  await page.mouse.click((column?.x ?? 0) + 8, (line?.y ?? 0) + (line?.height ?? 0) / 2);
  await page.keyboard.type("旁");
  written[600] = `旁${written[600]}`;
  await expect.poll(text).toEqual(written);

  const scroller = () => editorOf(page, file).locator("..");
  await scroller().evaluate((box) => box.scrollTo(0, box.scrollHeight * 0.8));
  // Finds the first paragraph that reaches below the upper edge of the box, and how far its top is
  // from that edge. Rounding keeps fractions of a pixel from failing the comparison.
  const topLine = () =>
    scroller().evaluate((box) => {
      const { top } = box.getBoundingClientRect();
      const line = [...box.querySelectorAll("p")].find((each) => each.getBoundingClientRect().bottom > top);
      return [line?.textContent, Math.round((line?.getBoundingClientRect().top ?? 0) - top)];
    });
  const before = await topLine();
  await openFile(page, other);
  await openFile(page, file);
  await expect.poll(topLine).toEqual(before);
});
