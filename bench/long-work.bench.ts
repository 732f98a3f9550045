/*
 * Measures the responsiveness of the whole window on a very large work: changing pages, scrolling
 * and zooming the structure, typing in texts of two lengths, typing while an answer streams in,
 * quick open and preparing the book for print. It runs as one long visit, in which each step
 * relies on the page and the focus left by the one before. At the end the window's document is
 * replaced by a plain one, for comparison, so nothing that needs the application can follow.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { startModelServer } from "../tests/support/model-server";
import { makeSampleProject } from "../tests/support/sample-project";
import { storeModelKey } from "../tests/support/stored-model-key";
import { homeForProject, openInWindow } from "./page-work";

// What an author feels in a work of 3,000 chapters with 9,000 scenes: for how long the window answers nothing.

const project = homeForProject("雾江灯谱");
const { home, folder } = project;
makeSampleProject({ folder, chapters: 3_000, charactersPerChapter: 2_400 });
const paragraph = "雨停了，她还站在桥上，灯还亮着，谁也没有先开口说话。\n\n";
const NOTES = { "10,000 characters": "短篇.md", "100,000 characters": "长篇.md" };
for (const [length, file] of Object.entries(NOTES)) {
  // The comma has to go, or `parseFloat` would read "10,000" as 10; `replace` removes just the
  // first one. The paragraph has 28 characters, and `repeat` drops the fraction: 10,000 / 28 gives
  // 357 paragraphs.
  writeFileSync(join(folder, file), paragraph.repeat(Number.parseFloat(length.replace(",", "")) / paragraph.length));
}

/**
 * Nine sentences make a paragraph, so the answer has 33 full ones and a rest of three sentences.
 */
const answer = Array.from({ length: 300 }, (_, at) => `第${at + 1}盏灯亮了。${at % 9 === 8 ? "\n\n" : ""}`);
const server = await startModelServer();
const FIRST_BYTE_AFTER_MS = 3_000;
let answerBeginsAt = 0;
server.answer(({ body }) => {
  // Requests without tools get one short word. Only one with tools gets the long answer and sets
  // the time at which it should begin, which the typing below waits for.
  if (!body.tools) return "灯";
  answerBeginsAt = Date.now() + FIRST_BYTE_AFTER_MS;
  return { text: answer, pauseMs: 20, firstByteAfterMs: FIRST_BYTE_AFTER_MS };
});
storeModelKey(home, server);
writeFileSync(
  join(home, ".brimel", "model", "task-models.yaml"),
  "dialogue.keyId: key_001\ndialogue.modelId: writer-large\n",
);

const { page, kill, measureWork } = await openInWindow(project);
const button = (name: string) => page.getByRole("button", { name, exact: true }).first();
const PAGES = ["Outline", "Structure", "Codex", "Writing", "Materials", "Craft", "Book Study", "World", "Overview"];
/** Found beforehand: the driver's search through a long page takes longer than the page does. */
const placeOf = async (name: string, found = button(name)) => {
  // The box is null for an element that is not visible. Throwing then names what is missing,
  // instead of clicking somewhere else.
  const box = await found.boundingBox();
  if (!box) throw new Error(`There is no ${name}`);
  return [box.x + box.width / 2, box.y + box.height / 2] as const;
};
/**
 * All places are taken before the first click, so the measured part is a bare mouse click at known
 * coordinates. This holds as long as the buttons stay where they are.
 */
const places = new Map<string, readonly [number, number]>();
for (const name of PAGES) places.set(name, await placeOf(name));
// Two full tours, not two clicks in a row: before its second visit each page has been left for the
// others.
for (const visit of ["first", "second"]) {
  for (const [name, place] of places)
    await measureWork(`${name}, ${visit} visit`, 50, () => page.mouse.click(...place));
}

const STEPS = 20;
const ROUNDS = 5;
const keys = async (key: string) => {
  for (let step = 0; step < STEPS; step++) await page.keyboard.press(key);
};

await button("Structure").click();
const structure = page.locator(".structure-page");
const scroll = (right: number, down: number) =>
  structure.evaluate(
    async (box, [right = 0, down = 0, steps = 0]) => {
      for (let step = 0; step < steps; step++) {
        box.scrollBy(right, down);
        await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      }
    },
    [right, down, STEPS],
  );
await measureWork("structure scrolled to the right", 50, () => scroll(100, 0), STEPS);
await measureWork("structure scrolled down", 50, () => scroll(0, 100), STEPS);
// Wheel events go to whatever lies under the pointer, so it has to be over the structure before
// the zooming starts.
await structure.hover();
await page.keyboard.down("Control");
const turnWheel = async (by: number) => {
  for (let step = 0; step < STEPS; step++) await page.mouse.wheel(0, by);
};
await measureWork("structure zoomed out", 50, () => turnWheel(20), STEPS);
await measureWork("structure zoomed in", 50, () => turnWheel(-20), STEPS);
// Released before the next click, which would otherwise count as one with Control held.
await page.keyboard.up("Control");
const fitWidth = await placeOf("Fit width");
await measureWork("structure in its full width", 50, () => page.mouse.click(...fitWidth));
await measureWork("scrolled there to the right", 50, () => scroll(100, 0), STEPS);

await button("Outline").click();
await page.getByRole("textbox", { name: "Main Goal" }).click();
await measureWork("a key in the outline", 16, () => keys("a"), STEPS, ROUNDS);

await button("Explorer").click();
for (const [length, file] of Object.entries(NOTES)) {
  const place = await placeOf(file, page.getByText(file, { exact: true }).first());
  await measureWork(`${length} opened`, 100, () => page.mouse.click(...place));
  await page.getByRole("textbox", { name: file }).click();
  // Measured apart from the rest, so that anything done only at the first change does not vanish
  // in the average of the keys after it.
  await measureWork(`the first key in ${length}`, 16, () => page.keyboard.press("a"));
  await measureWork(`a key in ${length}`, 16, () => keys("a"), STEPS, ROUNDS);
  await measureWork(`a paragraph in ${length}`, 16, () => keys("Enter"), STEPS, ROUNDS);
}

// Neither the sending counts nor a question of the driver to the page, which takes the page longer than a key.
const composer = page.getByPlaceholder("Ask the agent");
await composer.fill("写一段点灯的。");
await composer.press("Enter");
// Puts the focus back into the long text, which is still open, because the keys are meant for it
// and not for the composer.
await page.getByRole("textbox", { name: NOTES["100,000 characters"] }).click();
await measureWork(
  "a key while a long answer comes in",
  16,
  async () => {
    // Waits until half a second after the expected first byte, so that the keys fall into the
    // stream. If that time has passed already, the delay is negative and the typing starts at
    // once.
    await pause(answerBeginsAt + 500 - Date.now());
    for (let step = 0; step < 5; step++) await keys("a");
  },
  5 * STEPS,
);

await measureWork("quick open", 50, () => page.keyboard.press("Control+p"));
await measureWork("a key in quick open", 16, () => page.keyboard.type("第一章"), 3);

await page.keyboard.press("Escape");
await button("File").click();
await page.getByRole("menuitem", { name: "Export" }).click();
const exporting = page.getByRole("dialog", { name: "Export" });
await exporting.getByText("PDF", { exact: true }).click();
// Lasts until the dialog has gone, which is taken as the sign that the book is ready.
await measureWork("the book ready to print", 200, async () => {
  await exporting.getByRole("button", { name: "Download" }).click();
  await exporting.waitFor({ state: "detached", timeout: 60_000 });
});

// The same text in a page that holds nothing else tells what of a key is the browser's own.
await page.evaluate(
  ([text = "", count = 0]) => {
    document.open();
    document.write("<!doctype html><main contenteditable style='height: 100vh; overflow: auto'></main>");
    document.close();
    const editor = document.querySelector("main");
    // The count is a fraction, 100,000 / 28 or about 3,571.4, so the loop makes 3,572 paragraphs,
    // close to the number in the long note.
    for (let at = 0; at < Number(count); at++) {
      const line = document.createElement("p");
      line.textContent = String(text);
      editor?.append(line);
    }
    editor?.focus();
  },
  [paragraph.trim(), 100_000 / paragraph.length],
);
// Has no limit, since it is there to be compared with the keys measured above.
await measureWork("a key in 100,000 characters of a plain page", undefined, () => keys("a"), STEPS, ROUNDS);
await measureWork("a paragraph there", undefined, () => keys("Enter"), STEPS, ROUNDS);

await kill();
await server.close();
rmSync(home, { recursive: true, force: true, maxRetries: 5 });
