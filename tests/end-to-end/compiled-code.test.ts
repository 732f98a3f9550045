/*
 * Starts the built application, damages a file of compiled code that it keeps in its build folder,
 * and checks that the next run still ends well and replaces the file.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { expect, it } from "vitest";
import { startBuiltApplication } from "../support/built-application";

const folder = resolve("apps/desktop/dist/main");
/**
 * Both runs must exit with 0, so a crash over the damaged code would already fail here.
 */
const startAndClose = async () => {
  const application = await startBuiltApplication();
  await application.close();
  expect(await application.exited).toBe(0);
  return readdirSync(folder).filter((name) => name.endsWith(".compiled"));
};

it("compiled code that the disk has damaged is not run, but made anew", async () => {
  const [name = ""] = (await startAndClose()).filter((name) => name.startsWith("run-application"));
  const kept = readFileSync(join(folder, name));
  // Flips bits in bytes 0, 5000, 10000 and so on. The length stays the same, so size alone does
  // not give the damage away.
  const damaged = kept.map((byte, place) => (place % 5000 === 0 ? byte ^ 0x55 : byte));
  writeFileSync(join(folder, name), damaged);

  await startAndClose();

  expect(readFileSync(join(folder, name)).equals(damaged)).toBe(false);
});
