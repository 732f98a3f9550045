/*
 * Checks how a quit, a hold on it and a second start play together. The first two tests reach the
 * real lifecycle through the memory platform, whose window and process end are played. The third
 * joins the lifecycle to a real lock in a temporary folder, since it needs a second start that
 * truly waits.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { createMemoryPlatform } from "../memory/memory-platform";
import type { QuitNotice, WindowSpec } from "../platform";
import { createAppLifecycle } from "./app-lifecycle";
import { createInstanceLock } from "./instance-lock";

const spec = { title: "Tessary", scale: 1 } as WindowSpec;
const facts = { userDataDir: "/data", documentsDir: "/documents" };

test("a wish to quit outlives the page's last savings", async () => {
  const { app, windows, exitCode } = createMemoryPlatform({ facts });
  const window = await windows.open(spec);
  const asked = vi.fn();
  const windowsClosed = vi.fn();
  window.on("closeAsked", asked);
  app.onWindowsClosed(windowsClosed);

  app.quit();
  expect(asked).toHaveBeenCalledOnce();
  expect(exitCode()).toBeUndefined();
  // Reports the window's end to the lifecycle, which remembers the quit and so leaves with code 0
  // instead of telling `onWindowsClosed`.
  await window.destroy();
  expect(exitCode()).toBe(0);
  expect(windowsClosed).not.toHaveBeenCalled();
});

test("work that needs time holds the quit, and is told of it once", async () => {
  const { app, exitCode } = createMemoryPlatform({ facts });
  const willQuit = vi.fn((notice: QuitNotice) => notice.hold());
  app.onWillQuit(willQuit);
  app.quit();
  // With no window open, the first quit already began leaving, so this one returns before it emits
  // anything.
  app.quit();
  expect(willQuit).toHaveBeenCalledOnce();
  expect(exitCode()).toBeUndefined();
  app.exit(0);
  expect(exitCode()).toBe(0);
});

test("a start waits while it is open whether the window closes, and gives way once it stays", async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), "tessary-lifecycle-"));
  onTestFinished(() => rmSync(userDataDir, { recursive: true }));
  const raise = vi.fn();
  const app = createAppLifecycle({
    facts: createMemoryPlatform({ facts }).app.facts,
    lock: createInstanceLock(userDataDir),
    currentWindow: () => ({ raise }) as never,
    endProcess: vi.fn(),
  });
  await app.start();

  app.holdStarts(true);
  const answered = vi.fn();
  // Finds the socket held, sends its wish to be shown and then waits for the answer, which the
  // lifecycle keeps back while starts are held.
  const next = createInstanceLock(userDataDir).take(vi.fn()).then(answered);
  await vi.waitFor(() => expect(raise).toHaveBeenCalledOnce());
  // The window is raised before the answer is decided on, so an answer given too early needs this
  // time to arrive.
  await delay(50);
  expect(answered).not.toHaveBeenCalled();
  app.holdStarts(false);
  await next;
  expect(answered).toHaveBeenCalledWith("already-running");
});
