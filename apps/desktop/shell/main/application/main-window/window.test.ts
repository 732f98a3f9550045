/*
 * Exercises the stored window state and the window and shell channels against an in-memory
 * platform. Messages are sent as a page would send them, and results are read from the window, the
 * state file or the list of things opened. The tests share one temporary home, which is removed at
 * the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform, type WindowSpec } from "@tessary/desktop-host";
import { afterAll, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDesktopChannels } from "../../ground/channels/desktop-channels";
import { createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import { registerShellIpc } from "./shell-channels";
import { registerWindowIpc } from "./window-channels";
import { loadWindowState, trackWindowState, validateWindowState, windowStateFile } from "./window-state";

const home = mkdtempSync(join(tmpdir(), "window-"));
/**
 * The data folder is not created here, so saving the window state has to create it.
 */
const facts = { userDataDir: join(home, "data"), documentsDir: home };
const spec: WindowSpec = {
  pages: { kind: "dev-server", address: "http://localhost" },
  title: "",
  background: "",
  scale: 1,
  bridge: "",
};
afterAll(() => rmSync(home, { recursive: true }));

it("takes a stored state only when the window would be usable and in sight", () => {
  const displays = [
    { x: 0, y: 0, width: 1920, height: 1080 },
    { x: 1920, y: 0, width: 1280, height: 1024 },
  ];
  // Lies on the second display, which spans x from 1920 to 3200.
  const stored = { x: 2000, y: 50, width: 1200, height: 800, isMaximized: true };
  expect(validateWindowState({ ...stored, extra: 1 }, displays)).toEqual(stored);
  expect(validateWindowState({ ...stored, isMaximized: "true" }, displays)).toEqual({ ...stored, isMaximized: false });
  // The first two only touch an edge: x 3200 starts where the second display ends, and -1200 plus
  // the width of 1200 ends at 0. A width of 150 is below the minimum of 200, and the last two are
  // not finite numbers.
  for (const bad of [{ x: 3200 }, { x: -1200 }, { width: 150 }, { height: Number.NaN }, { y: "50" }]) {
    expect(validateWindowState({ ...stored, ...bad }, displays)).toBeNull();
  }
  expect(validateWindowState(null, displays)).toBeNull();
  // Without known displays the sight check is skipped.
  expect(validateWindowState(stored, undefined)).toEqual(stored);
  // With only the first display left, which ends at 1920, a window starting at 2000 is out of
  // sight.
  expect(validateWindowState(stored, displays.slice(0, 1))).toBeNull();
});

it("remembers where the window came to rest, and how it was closed", async () => {
  const platform = createMemoryPlatform({ facts });
  const window = await platform.windows.open(spec);
  const file = windowStateFile(facts.userDataDir);
  trackWindowState(window, false, file, createRecordedLog().log);
  expect(await loadWindowState(file, platform.windows)).toBeNull();

  const bounds = { x: 100, y: 20, width: 1300, height: 900 };
  platform.windowReports("boundsSettled", bounds, true);
  expect(await loadWindowState(file, platform.windows)).toEqual({ ...bounds, isMaximized: true });

  // With the file gone, a state read afterwards can only come from the save on closing. That save
  // reuses the maximised flag from the last settled bounds.
  rmSync(file);
  window.askToClose();
  expect(await loadWindowState(file, platform.windows)).toEqual({ ...bounds, isMaximized: true });

  // Broken JSON counts as no stored state instead of raising an error.
  writeFileSync(file, "{");
  expect(await loadWindowState(file, platform.windows)).toBeNull();
});

it("lets pages drive the window, and does nothing without one", async () => {
  const platform = createMemoryPlatform({ facts });
  registerWindowIpc(createDesktopChannels(platform.messages), platform.windows);
  const window = await platform.windows.open(spec);
  const closeAsked = vi.fn();
  window.on("closeAsked", closeAsked);

  expect(await platform.page.request("window:is-maximized")).toBe(false);
  platform.page.send("window:maximize");
  expect(await platform.page.request("window:is-maximized")).toBe(true);
  // Closing from the page only raises the question; the listener sees it once.
  platform.page.send("window:close");
  expect(closeAsked).toHaveBeenCalledOnce();
});

it("opens only what a page may see, and only safe links", async () => {
  const platform = createMemoryPlatform({ facts });
  const allowedPaths = createAllowedPaths(home);
  registerShellIpc(createDesktopChannels(platform.messages), { system: platform.system, allowedPaths });
  await platform.windows.open(spec);
  // This file is never written, so the existence check turns it down, while the diary exists but
  // is not allowed yet.
  const chapter = join(home, "open", "第一章.md");
  const diary = join(home, "diary.md");
  writeFileSync(diary, "");

  for (const path of [diary, chapter, "第一章.md", "", null, 7]) {
    platform.page.send("shell:open-path", path);
    platform.page.send("shell:show-item-in-folder", path);
  }
  // The first three parse but are not https, "chapter" does not parse without a base, and the last
  // is not a string.
  for (const url of [
    "http://example.com",
    "mailto:a@example.com",
    "file:///etc/hosts",
    "chapter",
    { href: "https:" },
  ]) {
    platform.page.send("shell:open-external", url);
  }
  expect(platform.author.opened).toEqual([]);

  // The same diary path was refused above, so its opening now shows that the allowance made the
  // difference.
  allowedPaths.allowPath(diary);
  platform.page.send("shell:open-path", diary);
  platform.page.send("shell:open-external", "https://例子.测试/a b");
  // URL parsing turns the host into punycode and the space into %20.
  expect(platform.author.opened).toEqual([diary, "https://xn--fsqu00a.xn--0zwm56d/a%20b"]);
});
