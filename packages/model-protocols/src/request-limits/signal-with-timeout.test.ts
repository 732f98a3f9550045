/*
 * Checks that the combined signal still fires after a forced garbage collection, and that a caller
 * who aborts first passes on the reason.
 */
import { expect, test } from "vitest";
import { signalWithTimeout } from "./signal-with-timeout";

test("a time limit beside the caller's signal survives garbage collection", async () => {
  const { setFlagsFromString } = await import("node:v8");
  // The flag takes effect for contexts created after it, so the gc function is fetched from a new
  // one.
  setFlagsFromString("--expose-gc");
  const collectGarbage = (await import("node:vm")).runInNewContext("gc") as () => void;
  const caller = new AbortController();
  const aborted = new Promise<string>((resolve) => {
    const signal = signalWithTimeout(caller.signal, 100);
    signal.addEventListener("abort", () => resolve(signal.reason.name));
  });
  await new Promise(setImmediate);
  collectGarbage();
  expect(await aborted).toBe("TimeoutError");

  const early = signalWithTimeout(caller.signal, 60_000);
  caller.abort("changed my mind");
  expect(early.reason).toBe("changed my mind");
});
