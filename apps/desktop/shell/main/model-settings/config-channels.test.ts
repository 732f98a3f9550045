/*
 * Starts the application on an in-memory platform and speaks to the settings channels as a page
 * would. Each test has its own temporary home, which holds the application's data and the model
 * files, so what was saved can be checked on disk as well as through the channels. The test also
 * plays the author by setting which files the next file dialog returns.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform } from "@tessary/desktop-host";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createRecordedLog } from "../logging/recorded-log";
import { startApplication } from "../start-up/start-application";

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "config-channels-"));
});
afterEach(() => rmSync(home, { recursive: true }));

/** The started application, with the test in place of its page and its author. */
async function openSettings() {
  // The data folder lies inside the temporary home, so removing the home clears it too.
  const platform = createMemoryPlatform({ facts: { userDataDir: join(home, "data"), documentsDir: home } });
  const { log } = createRecordedLog();
  const pages = { kind: "bundle", dir: home, policy: "" } as const;
  await startApplication({
    platform,
    openLog: async () => log,
    home,
    smokeMode: false,
    updateRepository: "",
    pages,
    bridge: "",
  });
  // Spied on after the start, so scaling during start-up is not counted.
  const setScale = vi.spyOn(platform.windows.current()!, "setScale");
  return { platform, setScale, request: platform.page.request };
}

const key = {
  id: "key_001",
  name: "主力",
  protocol: "openai-compatible",
  baseUrl: "https://models.example/v1",
  apiKey: "sk-secret",
  models: [],
};

it("never gives a credential to a page, and takes the configuration back as it was given", async () => {
  const { request } = await openSettings();
  const dialogue = { keyId: "key_001", modelId: "gpt-4o" };
  // The empty fallback list is what a page leaves behind; it must be accepted and be gone on
  // loading.
  await request("config:save-model", { keys: [key], taskModels: { dialogue: { ...dialogue, fallbacks: [] } } });
  const loaded = await request("config:load-model");
  expect(loaded).toEqual({ keys: [{ ...key, apiKey: "" }], taskModels: { dialogue } });
  // What a page got, blank credential included, must be fit to be saved again unchanged.
  await request("config:save-model", loaded);
  expect(await request("config:load-model")).toEqual(loaded);

  const file = join(home, ".brimel", "model", "keys", "key_001.yaml");
  const before = readFileSync(file, "utf8");
  // Two faults at once: the address is no URL and the timeout is 0.
  const refusal = request("config:save-model", {
    keys: [{ ...key, name: "改名", baseUrl: "nowhere", timeoutSeconds: 0 }],
  });
  // Both fields must be named in one message; the s flag lets the pattern run across line breaks.
  await expect(refusal).rejects.toThrow(/baseUrl.*timeoutSeconds/s);
  // The refused input held the credential, and the message must not repeat it.
  await expect(refusal).rejects.not.toThrow("sk-secret");
  // The valid new name in the same request must not reach the file either.
  expect(readFileSync(file, "utf8")).toBe(before);
});

it("saves preferences, and scales the window when its scale has changed", async () => {
  const { request, setScale } = await openSettings();
  await request("config:save-user-preferences", { theme: "dark", interfaceScale: 2, budgetSoftCny: 5 });
  // 2 lies above the largest scale, so the window gets 1.3.
  expect(setScale).toHaveBeenCalledExactlyOnceWith(1.3);
  // 1.3 equals the stored, already limited scale, so the count of calls stays at one.
  await request("config:save-user-preferences", { theme: "light", interfaceScale: 1.3 });
  expect(setScale).toHaveBeenCalledOnce();

  // The soft limit of 500 exceeds the hard one of 300, so the whole save is refused and the theme
  // stays light, as the last lines check.
  const conflict = { theme: "dark", budgetSoftCny: 500, budgetHardCny: 300 };
  await expect(request("config:save-user-preferences", conflict)).rejects.toThrow(
    "软线金额（¥500）须不大于硬线金额（¥300）",
  );
  expect(await request("config:load-user-preferences")).toMatchObject({ theme: "light", interfaceScale: 1.3 });
});

it("imports fonts, and leaves out files of another kind", async () => {
  const { platform, request } = await openSettings();
  // No files are picked yet, which stands for a cancelled dialog.
  expect(await request("config:import-fonts")).toEqual([]);
  const picked = ["书宋.TTF", "notes.txt", "Serif.woff2"].map((name) => join(home, name));
  for (const path of picked) writeFileSync(path, "font");
  // Of the four paths, one is of another kind and one does not exist; neither may hinder the other
  // two.
  platform.author.picksFiles = [...picked, join(home, "gone.otf")];
  const fonts = await request("config:import-fonts");
  expect(fonts).toHaveLength(2);
  // The ending in capitals is recognised, and the family is the file name without it.
  expect(fonts).toContainEqual({ family: "书宋", dataUrl: "data:font/ttf;base64,Zm9udA==" });
  expect(await request("config:list-imported-fonts")).toEqual(fonts);
});

it("shows a wallpaper whatever its name, until the pictures are cleared", async () => {
  const { platform, request } = await openSettings();
  const folder = join(home, "data", "wallpaper");
  platform.author.picksFiles = [join(home, "scan.tiff")];
  expect(await request("config:import-wallpaper")).toBeNull();
  // A refused picture must not even leave an empty folder.
  expect(existsSync(folder)).toBe(false);

  // "#", "%" and the blank have a meaning in URLs or need encoding there, so an address built by
  // plain joining would not lead back to this file.
  const picture = join(home, "夜#1 50%.png");
  writeFileSync(picture, "picture");
  platform.author.picksFiles = [picture];
  const { url } = (await request("config:import-wallpaper")) as { url: string };
  expect(readFileSync(platform.resolveFile(url), "utf8")).toBe("picture");

  // A folder among the pictures has to go as well, while the wallpaper folder itself stays.
  mkdirSync(join(folder, "leftovers"));
  await request("config:clear-wallpaper");
  expect(readdirSync(folder)).toEqual([]);
});
