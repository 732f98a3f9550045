/*
 * Runs a real program that ignores SIGTERM and checks that the limit still ends it, with its
 * earlier output kept.
 */
import { expect, it } from "vitest";
import { runOnce } from "./run-once";

it("ends a program that goes on past its limit, whatever that program makes of polite signals", async () => {
  const program = 'process.on("SIGTERM", () => {}); console.log("up"); setInterval(() => {}, 1000)';
  const run = await runOnce(process.execPath, ["-e", program], 3000);
  expect(run).toMatchObject({ stdout: "up\n", failure: { hasTimedOut: true, wasKilled: true } });
});
