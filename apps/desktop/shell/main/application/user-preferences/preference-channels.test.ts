/*
 * Sends requests as a page would to an application in memory and checks both the replies and what
 * lies on disk. Every test starts with a temporary home and an application of its own, so no
 * preference, font or picture carries over. The tests play the author by filling
 * `author.picksFiles` before they ask for an import.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";

let home: string;
let application: ApplicationInMemory;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "preferences-"));
  application = await startApplicationInMemory(home);
});
// The application quits first, so that it is no longer at work in the folder when the folder goes.
afterEach(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

it("saves preferences, and scales the window when its scale has changed", async () => {
  const { windows, page } = application.platform;
  const { request } = page;
  const setScale = vi.spyOn(windows.current()!, "setScale");
  // The scale of 2 is clamped to 1.3, which differs from the scale before, so the window is
  // scaled. The handler calls `setScale` before it replies, so the spy has seen the call once the
  // request resolves.
  await request("config:save-user-preferences", { theme: "dark", interfaceScale: 2, budgetSoftCny: 5 });
  expect(setScale).toHaveBeenCalledExactlyOnceWith(1.3);
  // The stored scale is 1.3 by now, so this save changes the theme alone and the count stays at
  // one.
  await request("config:save-user-preferences", { theme: "light", interfaceScale: 1.3 });
  expect(setScale).toHaveBeenCalledOnce();

  // The soft cap of 500 lies above the hard cap of 300. The refusal comes before the write, so the
  // light theme of the save before is still there.
  const conflict = { theme: "dark", budgetSoftCny: 500, budgetHardCny: 300 };
  await expect(request("config:save-user-preferences", conflict)).rejects.toThrow(
    "软线金额（¥500）须不大于硬线金额（¥300）",
  );
  expect(await request("config:load-user-preferences")).toMatchObject({ theme: "light", interfaceScale: 1.3 });
});

it("imports fonts, and leaves out files of another kind", async () => {
  const { author, page } = application.platform;
  const { request } = page;
  expect(await request("config:import-fonts")).toEqual([]);
  const picked = ["书宋.TTF", "notes.txt", "Serif.woff2"].map((name) => join(home, name));
  for (const path of picked) writeFileSync(path, "font");
  // `gone.otf` has a font's ending but was never written. With the text file left out too, two of
  // the four picks remain.
  author.picksFiles = [...picked, join(home, "gone.otf")];
  const fonts = await request("config:import-fonts");
  expect(fonts).toHaveLength(2);
  expect(fonts).toContainEqual({ family: "书宋", dataUrl: "data:font/ttf;base64,Zm9udA==" });
  expect(await request("config:list-imported-fonts")).toEqual(fonts);
});

it("shows a wallpaper whatever its name, until the pictures are cleared", async () => {
  const { author, page } = application.platform;
  const { request } = page;
  const folder = join(home, "wallpaper");
  author.picksFiles = [join(home, "scan.tiff")];
  expect(await request("config:import-wallpaper")).toBeNull();
  expect(existsSync(folder)).toBe(false);

  // Unescaped in an address, `#` would cut the name short and `%` would start an escape, so the
  // file is found only if the name is encoded and decoded again.
  const picture = join(home, "夜#1 50%.png");
  writeFileSync(picture, "picture");
  author.picksFiles = [picture];
  const { url } = (await request("config:import-wallpaper")) as { url: string };
  expect(readFileSync(application.platform.resolveFile(url), "utf8")).toBe("picture");

  // A folder among the pictures can be removed only recursively. The wallpaper folder itself must
  // stay, or listing it below would throw.
  mkdirSync(join(folder, "leftovers"));
  await request("config:clear-wallpaper");
  expect(readdirSync(folder)).toEqual([]);
});
