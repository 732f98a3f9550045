import { expect, test, vi } from "vitest";
import { createMemoryPlatform } from "../memory/memory-platform";
import type { QuitNotice, WindowSpec } from "../platform";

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
  await window.destroy();
  expect(exitCode()).toBe(0);
  expect(windowsClosed).not.toHaveBeenCalled();
});

test("work that needs time holds the quit, and is told of it once", async () => {
  const { app, exitCode } = createMemoryPlatform({ facts });
  const willQuit = vi.fn((notice: QuitNotice) => notice.hold());
  app.onWillQuit(willQuit);
  app.quit();
  app.quit();
  expect(willQuit).toHaveBeenCalledOnce();
  expect(exitCode()).toBeUndefined();
  app.exit(0);
  expect(exitCode()).toBe(0);
});
