/*
 * Bundles window.ts and runs it inside the window of the built application, so that a picture
 * passes through the renderer's store and the desktop bridge to the disk. One application and one
 * project serve both cases. Each case compares the file that was saved with the attachment that
 * the next message would carry.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { interfaceTexts } from "../../scripts/build/interface-texts.mjs";
import { type RunningApplication, startBuiltApplication } from "../support/built-application";

let application: RunningApplication;
let project: string;

beforeAll(async () => {
  application = await startBuiltApplication();
  const entry = fileURLToPath(new URL("./chat-pictures/window.ts", import.meta.url));
  // An `iife` bundle is one plain script, which `evaluate` can run in the page without loading
  // modules.
  const lib = { entry, formats: ["iife" as const], name: "chatPictures" };
  // Vite leaves this expression as it is in library builds, and a page has no `process` to read it
  // from.
  const define = { "process.env.NODE_ENV": '"production"' };
  const built = await build({
    configFile: false,
    logLevel: "error",
    plugins: [interfaceTexts],
    define,
    build: { write: false, lib },
  });
  // Vite answers with one result or a list of them. Flattening makes both a list.
  const [bundle] = [built].flat();
  if (!bundle || !("output" in bundle)) throw new Error("Nothing was built");
  await application.page.evaluate(bundle.output[0].code);
  project = await application.page.evaluate(() => window.brimelDesktop.createProjectDirectory(undefined, "长夜"));
});
afterAll(() => application?.close());

// Noise of about five bits a channel, over 2600 × 2600 pixels and three channels, makes a PNG of
// some 12 MB, beyond the limit. At 200 pixels it stays far below. The last column is the beginning
// of the file in hex, which shows its true format whatever its name says.
test.each([
  ["as it is", 200, "inbox/images/雨夜.旧.png", "89504e47"],
  ["as a JPEG when it is heavier than 10 MiB", 2600, "inbox/images/雨夜.旧.jpg", "ffd8ff"],
])("a picture goes with the message %s", async (_, side, path, beginning) => {
  const { pendingAttachments, chips } = await application.page.evaluate(
    ([folder, size]) => (window as unknown as PictureWindow).sendPicture(folder, size),
    [project, side] as const,
  );
  const saved = readFileSync(join(project, path));
  expect(saved.toString("hex", 0, 4).startsWith(beginning)).toBe(true);
  const b64hash = createHash("sha256").update(saved).digest("hex");
  // The label keeps the name the author knows, also when the file has become a JPEG. The hash is
  // that of the saved file, in hex.
  expect(pendingAttachments).toEqual([{ type: "image", id: path, label: "雨夜.旧.png", path, b64hash }]);
  expect(chips).toMatchObject([{ state: "ready", variant: "image" }]);
});

interface PictureWindow {
  sendPicture(
    projectPath: string,
    side: number,
  ): Promise<{ pendingAttachments: object[]; chips: { state: string; variant?: string }[] }>;
}
