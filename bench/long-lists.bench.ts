/*
 * Opens a very large project in a real window and measures clicks, keys and scrolling in its long
 * lists. Chapters and cards come from the project on disk, while the world's moments and changes
 * are answers put in place of the real ones. The steps build on each other: each leaves open the
 * page or panel in which the next one works.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { dump } from "js-yaml";
import type { Locator } from "playwright-core";
import { makeSampleProject } from "../tests/support/sample-project";
import { homeForProject, openInWindow } from "./page-work";

// A saga of 3,000 chapters with 2,000 cards, whose hero has changed 20,000 times.
const project = homeForProject("雾江灯谱");
const { home, folder } = project;
const story = makeSampleProject({ folder, chapters: 3_000, charactersPerChapter: 100 });
const asset_cards = Array.from({ length: 2_000 }, (_, at) => ({
  id: `card-${at}`,
  name: `船客${at}`,
  type: at % 4 === 0 ? "location" : "character",
  ...(at % 2 === 0 && { summary: "在雾江上来往的人。" }),
}));
// Replaces the file that the sample project wrote, adding the cards to the same story, and has to
// happen before the window opens it.
writeFileSync(join(folder, "project.yaml"), dump({ ...story, asset_cards }, { lineWidth: -1, noRefs: true }));

const axisCounts = { physical: 3, cognitive: 2, emotional: 1, relational: 0, factional: 0 };
const anchors = Array.from({ length: 3_000 }, (_, t) => ({
  t,
  label: `第 ${t} 夜`,
  epRange: `第${t + 1}集`,
  title: "封灯",
  subjectCount: 5,
  patchCount: 6,
  axisCounts,
}));
const subjects = Array.from({ length: 5_000 }, (_, at) => ({
  id: `character:c${at}`,
  type: "character",
  name: `船客${at}`,
  firstSeenStoryTime: 0,
  patchCount: 4,
  lastStoryTime: 2_999 - (at % 3_000),
  axes: ["physical", "cognitive"],
}));
const overview = { subjects, anchors, patchTotal: 20_000, latestT: 2_999 };
/**
 * Spreads the changes evenly over the moments: `at * 3 / 20` takes 0 to 19,999 onto 0 to 2,999,
 * six or seven for each. All belong to the first subject, over 50 different facts.
 */
const patches = Array.from({ length: 20_000 }, (_, at) => ({
  id: `p${at}`,
  sliceId: "s",
  subjectId: "character:c0",
  path: `/facts/${at % 50}`,
  op: "replace",
  value: at,
  axis: "physical",
  source: "derived",
  storyTime: Math.floor((at * 3) / 20),
  summary: "他换了一条船。",
}));

/**
 * The second argument is source text, so the data goes into it as JSON literals.
 */
const { page, kill, measureWork } = await openInWindow(
  project,
  `worldOverview: () => Promise.resolve(${JSON.stringify(overview)}),
   worldSubjectDetail: () => Promise.resolve(${JSON.stringify({ patches })}),`,
);

const STEPS = 20;
/** To the middle of the list in which `row` lies, and from there on as a wheel does. */
async function measureScroll(name: string, row: Locator): Promise<void> {
  // Climbs from the row to the nearest ancestor whose content is taller than itself and whose
  // overflow is not visible. A tall box that merely overflows would ignore `scrollTop`. If there
  // is none, the body is taken.
  const list = await row.first().evaluateHandle((element) => {
    let box = element.parentElement;
    while (box && (box.scrollHeight <= box.clientHeight || getComputedStyle(box).overflowY === "visible")) {
      box = box.parentElement;
    }
    return box ?? document.body;
  });
  const scroll = (steps: number, by: number) =>
    list.evaluate(
      async (box, [steps = 0, by = 0]) => {
        // After each step waits for a frame and then for a task behind it, so that the drawing of
        // one step is over before the next begins.
        for (let step = 0; step < steps; step++) {
          box.scrollTop += by;
          await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
        }
      },
      [steps, by],
    );
  const half = await list.evaluate((box) => box.scrollHeight / 2);
  await measureWork(`${name}: to the middle`, 100, () => scroll(1, half));
  // Counted only in the middle, so the name of the result tells how many elements the list holds
  // once it has been scrolled.
  const elements = await list.evaluate((box) => box.querySelectorAll("*").length);
  await measureWork(`${name}: a step among ${elements} elements`, 16, () => scroll(STEPS, 100), STEPS);
}

const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
await measureWork("3,000 chapters to attach", 100, () => button("Attach").click());
const press = async (key: string) => {
  for (let step = 0; step < STEPS; step++) await page.keyboard.press(key);
};
await measureWork("a key in that list", 16, () => press("ArrowDown"), STEPS);
await measureScroll("chapters to attach", page.getByText("第一章 ").last());
await page.keyboard.press("Escape");

await button("Codex").click();
const card = page.getByRole("button", { name: /^船客\d/ });
await card.first().waitFor();
/**
 * Looked up before the clock runs, because finding the sixth of so many buttons would count as
 * work of the click.
 */
const chosen = await card.nth(5).elementHandle();
await measureWork("one of 2,000 cards chosen", 50, async () => chosen?.click());
await measureScroll("cards", card);
await page.getByPlaceholder("Search").last().focus();
await measureWork("a key in the search for cards", 50, () => page.keyboard.type("9"));

await button("World").click();
const world = page.getByRole("complementary");
const lastMoment = world.getByText("第 2999 夜", { exact: true });
await lastMoment.waitFor();
await measureScroll("3,000 moments", lastMoment);
await world.getByText("船客0").first().click();
await world.getByText("facts · 4").first().waitFor();
// The locator is resolved anew on use, so the same one now finds the row in the hero's view.
await measureScroll("20,000 changes of the hero", lastMoment);

await kill();
rmSync(home, { recursive: true, force: true, maxRetries: 5 });
