/*
 * Checks the order, the guarded failures and the early ends of runSteps, with an array as context
 * in which steps note that they ran.
 */
import { expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { runSteps, type Step } from "./run-steps";

const later = () => new Promise((resolve) => setTimeout(resolve, 5));

it("walks the steps in order, past guarded failures and without waiting for background work", async () => {
  const { log, entries } = createRecordedLog();
  const steps: Step<string[]>[] = [
    { name: "scan", background: true, warning: "scan failed", run: (done) => later().then(() => done.push("scan")) },
    { name: "sweep", background: true, warning: "sweep failed", run: () => Promise.reject(new Error("no folder")) },
    { name: "prune", warning: "prune failed", run: () => JSON.parse("{") },
    { name: "channels", run: (done) => later().then(() => done.push("channels")) },
    { name: "window", run: (done) => done.push("window") },
  ];
  const done: string[] = [];

  expect(await runSteps(steps, done, log)).toBe(true);
  // Scan and channels both take 5 ms, but the timer of scan was set first, so it is noted first
  // although nobody waits for it.
  expect(done).toEqual(["scan", "channels", "window"]);
  // Sweep starts before prune but is logged after it: its rejection is caught in a later
  // microtask, while JSON.parse throws at once inside runStep.
  expect(entries).toMatchObject([
    { level: 40, msg: "prune failed" },
    { level: 40, msg: "sweep failed", err: "no folder" },
  ]);
});

it("ends where a step says so or fails without a warning", async () => {
  const { log } = createRecordedLog();
  const never: Step<null> = { name: "never", run: () => expect.unreachable() };

  expect(await runSteps([{ name: "stop", run: () => "stop" }, never], null, log)).toBe(false);
  await expect(
    runSteps([{ name: "fail", run: () => Promise.reject(new Error("broken")) }, never], null, log),
  ).rejects.toThrow("broken");
});
