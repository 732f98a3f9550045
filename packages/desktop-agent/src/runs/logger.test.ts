/*
 * Runs the built logger in a process of its own whose standard output refuses every write, and
 * checks that the process still ends normally.
 */
import { spawnSync } from "node:child_process";
import { closeSync, openSync } from "node:fs";
import { pathToFileURL } from "node:url";
import { expect, it, onTestFinished } from "vitest";
import { buildProgram } from "../../../../tests/support/build-program";

it.runIf(process.platform === "linux")("lets the program end although nobody takes its lines", async () => {
  const program = await buildProgram(new URL("./logger.ts", import.meta.url));
  const nobody = openSync("/dev/full", "w");
  onTestFinished(() => {
    closeSync(nobody);
    program.remove();
  });
  // The pause lets a failure of the first write surface before the second line is logged.
  const code = `
    import { logger } from ${JSON.stringify(pathToFileURL(program.file))};
    logger.info("first");
    setTimeout(() => { logger.info("last"); process.exit(0); }, 100);`;
  const { status, stderr } = spawnSync(process.execPath, ["--input-type=module", "--eval", code], {
    stdio: ["ignore", nobody, "pipe"],
    encoding: "utf8",
    timeout: 60_000,
  });
  // An uncaught write error would show as another status and a trace; a run past the timeout has
  // the status null.
  expect({ status, stderr }).toEqual({ status: 0, stderr: "" });
});
