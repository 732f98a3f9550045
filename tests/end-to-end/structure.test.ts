/*
 * Drives the structure page with pointer and keyboard and checks the result in the project file
 * rather than on the screen alone. `openStructurePage` writes a sample project, opens it in the
 * built application and hands back functions that read the file anew on each call, so a poll sees
 * a change as soon as it is saved. The tests share one small plan of three scenes on one line, and
 * `dragTo` makes the pointer movements for most of them. Chapters are counted from 0 in the data
 * and from 1 in the labels.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ProjectDocument } from "@tessary/shared-contracts";
import { dump, load } from "js-yaml";
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication } from "../support/built-application";
import { openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";

const TITLE = "雾江灯谱";

/** The structure page of a short work. */
async function openStructurePage(fields: object = {}, chapters = 6) {
  const application = await startBuiltApplication();
  onTestFinished(application.kill);
  const { page, home } = application;
  const folder = join(home, "Documents", "Tessary", TITLE);
  const file = join(folder, "project.yaml");
  const document = makeSampleProject({ folder, chapters });
  // The given fields replace those of the sample. `noRefs` writes repeated objects out in full
  // instead of as YAML aliases.
  writeFileSync(file, dump({ ...document, ...fields }, { noRefs: true }));
  const storedPlan = () => load(readFileSync(file, "utf8")) as ProjectDocument;
  // The episodes are read once, before the page opens. Their ids serve as the fixed side of the
  // later comparisons.
  const { episode_outlines: episodes = [] } = storedPlan();
  const idAt = (index: number) => episodes.find((episode) => episode.index === index)?.id;

  await openProject(page, folder);
  await page.getByRole("button", { name: "结构" }).click();
  const stored = (sceneId: string | null) => storedPlan().scene_graph?.nodes.find(({ id }) => id === sceneId);
  const storedLine = (lineId: string) => storedPlan().scene_graph?.lines.find(({ id }) => id === lineId);
  return { page, idAt, storedScene: stored, storedLine };
}

test("a scene is made, dragged into another chapter and brought back; the plan of the work follows", async () => {
  const { page, idAt, storedScene } = await openStructurePage();
  const causal = page.getByRole("region", { name: "因果骨架" });
  await causal.getByRole("button", { name: "在此章新建场景（第 1 章）" }).focus();
  await page.keyboard.press("Enter");
  // The new scene is the selected one. The locator would follow the selection, so the id is taken
  // at once and used from here on.
  const made = causal.locator('.scene-card[data-selected="true"]');
  const sceneId = await made.getAttribute("data-node-id");
  const stored = () => storedScene(sceneId);
  await expect.poll(stored).toMatchObject({ episodeId: idAt(0), presentationOrder: { chapter: 0 } });

  // The details of the new scene are open, and they are closed before the drag.
  await page.getByRole("region", { name: "场景详情" }).getByRole("button", { name: "关闭" }).click();
  const card = causal.locator(`.scene-card[data-node-id="${sceneId}"]`);
  await dragTo(card, causal.locator('[data-chapter="2"]').first());
  await expect.poll(stored).toMatchObject({ episodeId: idAt(2), presentationOrder: { chapter: 2 } });
  // Undo is pressed on the card itself, and must bring back both the chapter and the episode it
  // belongs to.
  await card.press("Control+z");
  await expect.poll(stored).toMatchObject({ episodeId: idAt(0), presentationOrder: { chapter: 0 } });
});

/**
 * Story time and chapter start out equal, and each scene stands at position 0. The line tag has to
 * match the line in `PLAN`.
 */
const scene = (id: string, chapter: number, title: string) => ({
  id,
  title,
  lineTags: ["L-1"],
  storyTime: chapter,
  role: "normal",
  presentationOrder: { chapter, pos: 0 },
});
/**
 * S-2 and S-3 share chapter 1, so one can be clicked right after the other without leaving the
 * chapter.
 */
const PLAN = {
  nodes: [scene("S-1", 0, "灯油有异"), scene("S-2", 1, "缆绳少了一根"), scene("S-3", 1, "盐价对不上")],
  lines: [{ id: "L-1", name: "守灯人", topology_role: "converging" }],
  edges: [],
};

test("scenes are moved, stretched and written beside the plan, and the project holds all of it", async () => {
  const { page, idAt, storedScene } = await openStructurePage({ scene_graph: PLAN });
  const workbench = page.getByRole("region", { name: "章节规划工作台" });
  const chip = (id: string) => workbench.locator(`[data-node-id="${id}"]`);
  const slot = (chapter: number) => workbench.locator(`[data-slot-line="L-1"][data-chapter="${chapter}"]`);
  await slot(0).scrollIntoViewIfNeeded();

  await dragTo(chip("S-1"), slot(2));
  await expect.poll(() => storedScene("S-1")).toMatchObject({ episodeId: idAt(2), presentationOrder: { chapter: 2 } });

  // The pointer has to be over the scene before its edge is taken hold of.
  await chip("S-1").hover();
  await dragTo(chip("S-1").locator('[data-span-edge="right"]'), slot(3));
  // Pulling the right edge from chapter 2 to chapter 3 makes the scene cover both, with one span
  // for each.
  const spans = [{ episodeId: idAt(2) }, { episodeId: idAt(3) }];
  await expect.poll(() => storedScene("S-1")).toMatchObject({ presentationSpans: spans });
  await chip("S-1").hover();
  // Escape is pressed while the button is still down, over chapter 4. The drag must be given up:
  // no details open, the resizing ends, and the spans are still the two from before, which is
  // checked after a later save.
  await dragTo(chip("S-1").locator('[data-span-edge="right"]'), slot(4), () => page.keyboard.press("Escape"));
  const popover = page.getByRole("region", { name: "场景详情" });
  expect(await popover.count()).toBe(0);
  expect(await chip("S-1").getAttribute("data-resizing")).toBe("false");

  // What is typed belongs to the scene that was shown, also when the next one is clicked at once.
  await chip("S-2").click();
  // The field is not left before the next scene is clicked, so the click itself has to bring the
  // text to S-2. Reading S-3 afterwards shows that the text did not land there.
  await popover.getByRole("textbox", { name: "场景标题" }).fill("缆绳断了");
  await chip("S-3").click();
  await expect.poll(() => storedScene("S-2")?.title).toBe("缆绳断了");
  expect(storedScene("S-1")).toMatchObject({ presentationSpans: spans });
  expect(await popover.getByRole("textbox", { name: "场景标题" }).inputValue()).toBe("盐价对不上");
  expect(storedScene("S-3")?.title).toBe("盐价对不上");

  // A list and a question lie outside the popover, and belong to it all the same.
  await popover.getByRole("combobox", { name: "角色", exact: true }).click();
  // The option is looked up on the page, because the list is drawn outside the popover. If
  // choosing it counted as a click outside, the role would not be saved.
  await page.getByRole("option", { name: "核心锚点" }).click();
  await expect.poll(() => storedScene("S-3")?.role).toBe("core-anchor");
  await popover.getByRole("button", { name: "删除场景" }).click();
  // Escape answers the question about deletion with no. The scene must still be in the file after
  // the popover has gone.
  await page.keyboard.press("Escape");
  await expect.poll(() => popover.count()).toBe(0);
  expect(storedScene("S-3")).toBeDefined();
});

test("by keyboard, a scene's menu and its form lead back to the scene", async () => {
  const { page, storedScene } = await openStructurePage({ scene_graph: PLAN });
  const card = page.locator('.scene-card[data-node-id="S-2"]');
  // Compares the element itself with the focused one, so focus on something inside the card does
  // not count.
  const isFocused = () => card.evaluate((element) => element === document.activeElement);
  // Opens the menu by event, without moving the pointer, and waits for it before the keys are
  // pressed. Enter is added to the end of each choice.
  const pick = async (...keys: string[]) => {
    await card.dispatchEvent("contextmenu");
    await page.getByRole("menu", { name: "时间线菜单" }).waitFor();
    for (const key of [...keys, "Enter"]) await page.keyboard.press(key);
  };
  await card.focus();
  // Three steps down reach the entry that makes the scene a core anchor.
  await pick("ArrowDown", "ArrowDown", "ArrowDown");
  await expect.poll(() => storedScene("S-2")?.role).toBe("core-anchor");
  expect(await isFocused()).toBe(true);

  // One step down reaches the entry that opens the form. The typing that follows names no field,
  // so the title must have the focus already.
  await pick("ArrowDown");
  await page.keyboard.type("缆绳断了");
  // Tab leaves the title and Escape closes the form from the next field. The focus has to return
  // to the card, and the title must be saved all the same.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Escape");
  await expect.poll(isFocused).toBe(true);
  await expect.poll(() => storedScene("S-2")?.title).toBe("缆绳断了");
});

test("a line is hidden until a scene, which the author calls by its title", async () => {
  const { page, storedLine } = await openStructurePage({ scene_graph: PLAN });
  const ask = async () => {
    await page
      .getByRole("region", { name: "因果骨架" })
      .getByRole("button", { name: /守灯人/ })
      .click({ button: "right" });
    await page.getByRole("menuitem", { name: "隐藏直到…" }).click();
  };
  const point = page.getByRole("textbox", { name: "隐藏直到：" });
  await ask();
  await point.fill("缆绳少了一根");
  await point.press("Enter");
  // The author types a title, but the file holds the id of the scene, so a later change of title
  // does not break the link.
  await expect.poll(() => storedLine("L-1")?.visibility).toEqual({ status: "hidden-until", target: "S-2" });
  await ask();
  // Opened again, the field must turn the stored id S-2 back into the title.
  expect(await point.inputValue()).toBe("缆绳少了一根");
});

test("the wheel zooms around the scene under the pointer", async () => {
  const { page } = await openStructurePage({ scene_graph: PLAN });
  const card = page.locator('.scene-card[data-node-id="S-2"]');
  await card.hover();
  await page.keyboard.down("Control");
  // Three turns of -60 and one of 100 leave -80 in sum, which must be shown as 117%. The pointer
  // does not move meanwhile, so the card is still under it only if the zoom keeps that point in
  // place.
  for (const turn of [-60, -60, -60, 100]) await page.mouse.wheel(0, turn);
  await expect.poll(() => page.getByText("117%", { exact: true }).count()).toBe(1);
  expect(await card.evaluate((element) => element.matches(":hover"))).toBe(true);
});

test("from so far away that no card can be read, each is still found by pointer and keyboard", async () => {
  const nodes = [scene("S-1", 0, "灯油有异"), scene("S-2", 100, "缆绳少了一根")];
  // The two edges point at each other and form a circle of causes, which the picture has to mark
  // with the error colour.
  const ring = [
    { id: "E-1", from: "S-1", to: "S-2", type: "CAUSAL" },
    { id: "E-2", from: "S-2", to: "S-1", type: "CAUSAL" },
  ];
  const { page, storedScene } = await openStructurePage({ scene_graph: { ...PLAN, nodes, edges: ring } }, 120);
  const causal = page.getByRole("region", { name: "因果骨架" });
  await page.getByRole("button", { name: "适宽" }).click();
  const picture = causal.locator('[data-colour="card"]');
  await picture.waitFor({ state: "attached" });
  // At this distance the cards are painted as one picture, and S-2 has no element of its own.
  expect(await causal.locator('[data-node-id="S-2"]').count()).toBe(0);
  await causal.locator('[data-colour="error"]').waitFor({ state: "attached" });

  const focused = () => page.evaluate(() => document.activeElement?.getAttribute("data-node-id"));
  await causal.getByRole("button", { name: /守灯人/ }).focus();
  // The focus starts on the line's button. Each Tab must reach the next scene, although its
  // element was not there before.
  for (const id of ["S-1", "S-2"]) {
    await page.keyboard.press("Tab");
    await expect.poll(focused).toBe(id);
  }
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());

  const box = await picture.boundingBox();
  if (!box) throw new Error("There is no picture of the cards");
  // The picture reaches from S-1 in chapter 0 to S-2 in chapter 100. So 2 pixels inside its right
  // edge lies S-2, and the middle stands for chapter 50, where the scene must arrive.
  const [last, halfway, y] = [box.x + box.width - 2, box.x + box.width / 2, box.y + box.height / 2];
  await page.mouse.move(last, y);
  await page.mouse.down();
  await page.mouse.move(halfway, y, { steps: 8 });
  await page.mouse.up();
  await expect.poll(() => storedScene("S-2")?.presentationOrder?.chapter).toBe(50);
  // The click goes to the place of the drop, to show that the scene is found there by pointer as
  // well.
  await page.mouse.click(halfway, y);
  await page.getByRole("region", { name: "场景详情" }).waitFor({ timeout: 5000 });
});

/** As a hand does it: the window's own drag and drop begins after a few pixels. */
async function dragTo(thing: Locator, place: Locator, beforeDrop?: () => Promise<void>) {
  const { mouse } = thing.page();
  await thing.hover();
  await mouse.down();
  // The target is measured after the button is down. An element that is not visible has no box,
  // and the error then says so instead of a failed comparison later.
  const box = await place.boundingBox();
  if (!box) throw new Error("There is nothing to drop it on");
  // Aims at the middle of the width but 20 pixels below the upper edge, so a tall column is met
  // near its top. The eight steps give the window a series of moves rather than one jump.
  await mouse.move(box.x + box.width / 2, box.y + 20, { steps: 8 });
  // Runs while the button is still held, so a caller can break off the drag before it ends.
  await beforeDrop?.();
  await mouse.up();
}
