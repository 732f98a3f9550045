/*
 * Opens real windows on a private X screen, moves and types into them with xdotool, and compares
 * what the page and the window's events then tell. The screen has to be there before openOnScreen
 * is called, and openbox too where a test needs a window manager. The browser and the window
 * manager act in their own time, so most results are polled for.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  missingPrograms,
  startForTest,
  usePrivateHome,
  usePrivateScreen,
} from "../../../../tests/support/private-desktop";
import { findBrowser } from "../browser/find-browser";
import { createMessageHandlers } from "../messages/message-handlers";
import type { WindowSpec } from "../platform";
import { openEmptyWindow } from "./open-empty-window";
import { openWindow } from "./open-window";
import { createFileSchemes } from "./serve-requests";

/**
 * Serves both as the condition for skipping and as the end of the test titles, so a skipped test
 * names what it lacks.
 */
const missing = missingPrograms("Xvfb", "openbox", "xdotool");

async function openOnScreen(spec: Pick<WindowSpec, "bounds" | "minimum" | "maximised">) {
  const home = await usePrivateHome();
  const dir = join(home, "pages");
  mkdirSync(dir);
  // The page's title differs from the window's own, so a search for it finds the window only once
  // the page has taken over.
  writeFileSync(join(dir, "index.html"), "<!doctype html><title>长夜</title><textarea>");
  const pages = { kind: "bundle", dir, policy: "default-src 'self'" } as const;
  const bridge = "(wire) => { wire.on('closing', () => undefined); return {}; }";
  const whole = { ...spec, pages, title: "Tessary", background: "#fff", scale: 1, bridge };
  const settings = { program: findBrowser(), profileDir: join(home, "profile"), headless: false, locale: "zh-CN" };
  const window = await openWindow(whole, await openEmptyWindow(whole, settings), {
    handlers: createMessageHandlers(),
    schemes: createFileSchemes(),
  });
  // Registered before the wait for the page, so that a window whose page never loads is closed as
  // well.
  onTestFinished(() => window.destroy());
  await new Promise<void>((resolve) => window.on("loaded", resolve));
  return window;
}

test.skipIf(missing)(`the author moves, sizes, scales and closes the window${missing}`, async () => {
  await usePrivateScreen();
  startForTest("openbox", []);
  const window = await openOnScreen({
    bounds: { x: 40, y: 50, width: 1000, height: 700 },
    minimum: { width: 900, height: 600 },
    maximised: true,
  });
  const settled = vi.fn();
  window.on("boundsSettled", settled);
  const scale = async () =>
    (await window.page.send("Runtime.evaluate", { expression: "devicePixelRatio" })).result.value;

  await expect.poll(window.isMaximised).toBe(true);
  // A maximised window reports only its maximised bounds; these come from the spec, which
  // followFrame lays over its first look.
  expect(window.normalBounds()).toEqual({ x: 40, y: 50, width: 1000, height: 700 });
  expect(await window.workAreas()).toEqual([{ x: 0, y: 0, width: 1280, height: 900 }]);
  window.toggleMaximised();
  await expect.poll(() => settled.mock.lastCall).toEqual([{ x: 40, y: 50, width: 1000, height: 700 }, false]);

  const id = xdotool("search", "--sync", "--onlyvisible", "--name", "^长夜$").trim();
  // The width of 500 is below the minimum of 900, the height of 650 is above 600. hasSettled
  // therefore asks for 900 by 650 and reports only after that size has held still.
  xdotool("windowsize", id, "500", "650");
  await expect.poll(() => settled.mock.lastCall?.[0]).toMatchObject({ width: 900, height: 650 });

  expect(await window.setScale(1.3)).toBe("now");
  expect(await scale()).toBeCloseTo(1.3);

  const asked = vi.fn();
  window.on("closeAsked", asked);
  // The window manager turns this into a request to close. The page stays, as the last evaluation
  // shows.
  xdotool("windowfocus", "--sync", id, "key", "alt+F4");
  await expect.poll(() => asked.mock.calls.length).toBe(1);
  expect(await scale()).toBeCloseTo(1.3);
});

test.skipIf(missing)(`neither keys, wheel nor questions get around the page${missing}`, async () => {
  await usePrivateScreen();
  startForTest("openbox", []);
  const window = await openOnScreen({ bounds: { x: 0, y: 0, width: 1000, height: 700 } });
  const inPage = async (expression: string) =>
    (await window.page.send("Runtime.evaluate", { expression, returnByValue: true })).result.value;
  const id = xdotool("search", "--sync", "--onlyvisible", "--name", "^长夜$").trim();
  // The click lands inside the window, so that the keys below go to this page.
  xdotool("windowfocus", "--sync", id, "mousemove", "500", "400", "click", "1");

  // As for printing: written anew, and left with the focus.
  await inPage(`{
    document.querySelector("textarea").value = "夜";
    const frame = document.body.appendChild(document.createElement("iframe"));
    frame.contentDocument.open();
    frame.contentDocument.write("<p>第一章");
    frame.contentDocument.close();
    frame.contentWindow.focus();
  }`);
  // The keys reach the focused frame, not the main document. A reload would wipe the text, which
  // was set by script alone; the other keys would bring up a further window.
  xdotool("key", "--delay", "200", "F5", "ctrl+n", "XF86Reload", "shift+Escape");
  expect(xdotool("search", "--onlyvisible", "--name", ".").trim().split("\n")).toHaveLength(1);
  expect(await inPage("document.querySelector('textarea').value")).toBe("夜");

  // A click on the close button ends the window over an open question, whatever the page would say.
  expect(await inPage("confirm('放弃？')")).toBe(false);

  // Now no listener in the page can hold back the zooming wheel; button 4 is one step up. The
  // ratio must first be seen above 1, or the last check would pass before anything had happened.
  await inPage("Event.prototype.preventDefault = () => undefined");
  xdotool("keydown", "ctrl", "click", "4", "keyup", "ctrl");
  await expect.poll(() => inPage("devicePixelRatio")).toBeGreaterThan(1);
  await expect.poll(() => inPage("devicePixelRatio")).toBe(1);
});

test.skipIf(missing)(`a window from a display that is gone comes back into sight${missing}`, async () => {
  await usePrivateScreen(); // and nobody on it who looks after windows
  // The left edge at 3000 lies beyond the display. placeInSight answers with the display's corner,
  // so the top goes from 50 to 0 too, while the size stays.
  const window = await openOnScreen({ bounds: { x: 3000, y: 50, width: 1000, height: 700 } });
  await expect.poll(window.normalBounds).toEqual({ x: 0, y: 0, width: 1000, height: 700 });
});

/**
 * Blocks until xdotool ends and throws when it reports a failure, which fails the test at that
 * step.
 */
const xdotool = (...args: string[]) => execFileSync("xdotool", args, { encoding: "utf8" });
