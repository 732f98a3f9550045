/*
 * Starts the built application on a home with 10,000 craft cards and times presses and scrolling
 * on its craft page. The build is brought up to date, the library is filled and closed, and only
 * then is the application started on it. The measurements depend on their order, as one leaves the
 * page where the next begins.
 */
import { rmSync } from "node:fs";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { Locator } from "playwright-core";
import { startBuiltApplication, temporaryHome } from "../tests/support/built-application";
import { openCraftLibrary } from "../tests/support/craft-library";
import { record } from "./measure";

/**
 * resolve starts from the working directory, so the bench must be run from the folder that holds
 * scripts.
 */
const { default: buildWhatChanged } = await import(pathToFileURL(resolve("scripts/build/build-what-changed.mjs")).href);
buildWhatChanged();
const home = temporaryHome();

const library = openCraftLibrary(join(home, ".brimel"));
library.database.getDb().transaction(() => {
  for (let at = 0; at < 10_000; at++) {
    library.addCard(`第 ${at} 条：压到读者难受为止，再放开。`, { dispute: at % 9 === 0, confidence: (at % 10) / 10 });
  }
})();
library.close();

const { page, kill } = await startBuiltApplication({ home });
await page.getByRole("button", { name: "New Project" }).click();
await page.keyboard.type("长夜");
await page.keyboard.press("Enter");
await page.getByRole("button", { name: "Craft", exact: true }).click();
/**
 * A locator looks up its rows when it is used, so first and last mean those in the page at that
 * moment, also after scrolling.
 */
const card = page.getByRole("button", { name: /^第 \d+ 条/ });
await card.first().waitFor();

/** From a press to the next frame on the screen. */
async function measurePress(name: string, button: Locator, awaited: string): Promise<void> {
  // Runs within the page, so that the way between bench and browser is not counted. If the
  // selector matches already, the wait ends at once.
  const took = await button.evaluate(async (element, awaited) => {
    const begin = performance.now();
    (element as HTMLElement).click();
    while (!document.querySelector(awaited)) await new Promise((resolve) => setTimeout(resolve));
    // An animation frame callback runs before the frame is painted; the timeout set within it
    // comes after.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - begin;
  }, awaited);
  record({ name, took, limitMs: 100 });
}
async function measureScroll(name: string, by: number, limitMs: number): Promise<void> {
  const took = await card.first().evaluate(async (row, by) => {
    let box = row.parentElement;
    // Climbs to the nearest ancestor that scrolls. With none, box ends as null, no step is taken
    // and the result is 0.
    while (box && getComputedStyle(box).overflowY !== "auto") box = box.parentElement;
    const times: number[] = [];
    for (let step = 0; box && step < 50; step++) {
      const begin = performance.now();
      box.scrollTop += by;
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      times.push(performance.now() - begin);
    }
    // The median, taken as the 26th of 50 sorted times, so a few slow frames do not decide.
    return times.sort((a, b) => a - b)[25] ?? 0;
  }, by);
  record({ name, took, limitMs });
}

await measurePress("first rows of 10,000 cards", page.getByRole("tab", { name: "All cards" }), "[data-opens-row]");
await measureScroll("a leap through them", 10_000, 100);
// Starts where the leaps ended and goes up by 50 × 100 = 5,000 pixels at most.
await measureScroll("a turn of the wheel among the last of them", -100, 50);
await measurePress("a card opened there", card.last(), '[aria-label^="Remove tag"]');
await measurePress("back to its place", page.getByRole("button", { name: "Back" }), "[data-opens-row]");

await kill();
// The retries help where files are still held for a moment after the process has ended.
rmSync(home, { recursive: true, force: true, maxRetries: 5 });
