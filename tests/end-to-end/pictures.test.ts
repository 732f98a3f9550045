/*
 * Takes a picture through the window from generation to the asset library, with a scripted model
 * server behind it. It masks, crops, undoes, redoes and saves, then requests a variant and finally
 * drops files on the library. Results are checked by canvas widths, by pixels of the masks and by
 * the files in the project folder. The editor is opened twice on the same picture, and the second
 * round relies on the first having left the original as it was.
 */
import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { type ModelServer, startModelServer } from "../support/model-server";
import { plainPicture } from "../support/model-server/plain-picture";
import { createProject } from "../support/project-in-window";
import { storeModelKey } from "../support/stored-model-key";

let home: string;
let server: ModelServer;
let application: RunningApplication;

beforeEach(async () => {
  home = temporaryHome();
  server = await startModelServer();
  // The key is in the home before the application starts on it.
  storeModelKey(home, server, "gpt-image-1");
  application = await startBuiltApplication({ home });
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test("a picture is generated, masked, cropped and kept, and the library shows what is dropped on it", async () => {
  const { page } = application;
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  await createProject(page, "雾港引灯人");
  await press("生图");
  await page.getByRole("textbox", { name: "描述你想要的画面" }).fill("雾港的灯塔");
  await press("生成图像");
  await page.getByRole("article", { name: "雾港的灯塔" }).getByRole("button", { name: "编辑" }).click();

  const dialog = page.getByRole("dialog", { name: "编辑图像" });
  // The editor stacks three canvases, which must have the same width at every step. Loading and
  // cropping take time, so callers poll this.
  const sizes = () =>
    dialog.locator("canvas").evaluateAll((layers) => (layers as HTMLCanvasElement[]).map(({ width }) => width));
  await expect.poll(() => dialog.getByRole("button", { name: "重做" }).isDisabled()).toBe(true);
  await expect.poll(sizes).toEqual([64, 64, 64]);
  // Points are fractions of the layer's box, so they hold at whatever size it is displayed. The
  // box is measured anew for each drag.
  const drag = async (from: [number, number], to: [number, number]) => {
    const { x, y, width, height } = (await dialog.locator("canvas").nth(1).boundingBox()) ?? expect.fail("no layer");
    await page.mouse.move(x + from[0] * width, y + from[1] * height);
    await page.mouse.down();
    await page.mouse.move(x + to[0] * width, y + to[1] * height, { steps: 4 });
    await page.mouse.up();
  };
  await press("蒙版");
  await drag([0.25, 0.5], [0.75, 0.5]);
  await press("裁剪");
  // Starts in the middle of the top edge and ends far outside on the left. The selection must stop
  // at the edge, leaving the left half: 64 becomes 32 pixels wide.
  await drag([0.5, 0], [-3, 1]);
  await press("应用裁剪");
  await expect.poll(sizes).toEqual([32, 32, 32]);
  await press("撤销");
  await expect.poll(sizes).toEqual([64, 64, 64]);
  await press("重做");
  await expect.poll(sizes).toEqual([32, 32, 32]);
  await press("保存修改");
  await dialog.waitFor({ state: "hidden" });

  const folder = join(home, "Documents", "Tessary", "雾港引灯人");
  const kept = readdirSync(join(folder, "temp/images/generation")).filter((name) => name.includes("edited"));
  // Saving gives two files, the picture and its mask.
  expect(kept).toHaveLength(2);
  const mask = join(folder, "temp/images/generation", kept.find((name) => name.endsWith("-mask.png")) ?? "");
  // Decodes a PNG in the window and returns the red, green, blue and alpha values at the given
  // points. The bytes travel as base64 because they have to be serialised on the way in. The
  // canvas keeps its default 300 × 150, which is enough for pictures of 64 pixels.
  const pixels = (png: Buffer, ...places: [number, number][]) =>
    page.evaluate(
      async ([base64, at]) => {
        const picture = new Image();
        picture.src = `data:image/png;base64,${base64}`;
        await picture.decode();
        const context = document.createElement("canvas").getContext("2d");
        context?.drawImage(picture, 0, 0);
        return at.map(([x, y]) => [...(context?.getImageData(x, y, 1, 1).data ?? [])]);
      },
      [png.toString("base64"), places] as const,
    );
  const [painted, bare] = [
    [255, 255, 255, 255],
    [0, 0, 0, 0],
  ];
  // The stroke ran from x 16 to 48 at y 32, and the crop kept x 0 to 32. So (24, 32) lies on it
  // and (24, 4) well above it.
  expect(await pixels(readFileSync(mask), [24, 32], [24, 4])).toEqual([painted, bare]);

  // A model changes what is see-through in the mask that it gets.
  await page.getByRole("article", { name: "雾港的灯塔", exact: true }).getByRole("button", { name: "编辑" }).click();
  // A width of 64 shows that the saved crop did not replace the original.
  await expect.poll(sizes).toEqual([64, 64, 64]);
  await press("蒙版");
  await drag([0.25, 0.5], [0.75, 0.5]);
  await press("生成变体");
  await dialog.waitFor({ state: "hidden" });
  const sent = server.requests.at(-1)?.form?.get("mask") as File;
  // The mask that is sent is the reverse of the saved one: the stroke is transparent and the rest
  // opaque. Without a crop, the middle of the stroke is at (32, 32).
  expect(await pixels(Buffer.from(await sent.arrayBuffer()), [32, 32], [32, 4])).toEqual([bare, painted]);

  await press("资产库");
  const library = page.getByRole("region", { name: "资产库" });
  await library.getByText("还没有资产").waitFor();
  // A DataTransfer cannot leave the window, so a handle to it is kept. Both files have the same
  // picture bytes and no type, so their names are what tells them apart.
  const file = await page.evaluateHandle((base64) => {
    const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
    const dropped = new DataTransfer();
    for (const name of ["第7盏#灯%.png", "笔记.txt"]) dropped.items.add(new File([bytes], name));
    return dropped;
  }, plainPicture("灯").toString("base64"));
  await library.dispatchEvent("drop", { dataTransfer: file });
  const shown = library.getByRole("img", { name: "第7盏#灯%" });
  // The name contains # and %, which have a meaning in addresses; a natural width of 64 proves
  // that the picture really loaded and not just its label.
  await expect.poll(() => shown.evaluate((picture) => (picture as HTMLImageElement).naturalWidth)).toBe(64);
  expect(readdirSync(join(folder, "assets/images"))).toEqual(["第7盏#灯%.png"]);

  const fileUnder = async (group: string) => {
    await shown.click();
    await page.getByLabel("分组", { exact: true }).fill(group);
    await press("保存");
    await page.getByRole("dialog").waitFor({ state: "hidden" });
  };
  await fileUnder("旧稿");
  // The group is selected while its last picture leaves it. The group must disappear, and the
  // picture must come back into view instead of staying hidden behind a filter that matches
  // nothing.
  await press("旧稿");
  await fileUnder("");
  await library.getByRole("button", { name: "旧稿" }).waitFor({ state: "hidden" });
  await shown.waitFor();
});
