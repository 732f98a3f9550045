/*
 * Drives a circuit breaker along a clock that is set by hand, so that window and cool-down can be
 * checked to the millisecond without waiting. Failures and verdicts share that clock and one
 * model, and the recorded log shows which changes of state were reported. The first test is one
 * continuous story: each step builds on the state that the steps before it left.
 */
import type { ResolvedModel } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createCircuitBreaker } from "./circuit-breaker";

const names = { keyId: "house", modelId: "writer" };
const model: ResolvedModel = {
  ...names,
  protocol: "openai-compatible",
  baseUrl: "https://models.invalid",
  apiKey: "secret",
  capability: "text",
};

function breakerAt(start: number) {
  const clock = { now: start };
  const { log, entries } = createRecordedLog();
  const breaker = createCircuitBreaker(log, () => clock.now);
  const failAt = (...times: number[]) => {
    for (const time of times) {
      clock.now = time;
      breaker.recordFailureFor(model);
    }
  };
  const verdictAt = (time: number) => {
    clock.now = time;
    return breaker.verdictFor(model);
  };
  return { breaker, failAt, verdictAt, entries };
}

it("opens at the fifth failure within a minute, and lets calls try again a minute later", () => {
  const { breaker, failAt, verdictAt, entries } = breakerAt(0);
  // At 60,000 the failure at 0 is exactly one window old and no longer counts, which leaves four.
  failAt(0, 10, 20, 30, 60_000);
  expect(verdictAt(60_000)).toEqual({ state: "closed" });
  expect(entries).toEqual([]);

  // The window now starts just after 1, so 10, 20, 30, 60,000 and 60,001 make five.
  failAt(60_001);
  expect(verdictAt(60_001 + 59_000)).toEqual({ state: "open", cooldownLeftMs: 1000 });
  expect(verdictAt(60_001 + 60_000)).toEqual({ state: "half-open" });
  // A clock set back to before the opening gives a negative age, which counts as cooled down.
  expect(verdictAt(0)).toEqual({ state: "half-open" });
  for (const change of [{ modelId: "reader" }, { apiKey: "corrected" }, { timeoutSeconds: 300 }]) {
    expect(breaker.verdictFor({ ...model, ...change })).toEqual({ state: "closed" });
  }

  // After an opening a single failure is enough: the cool-down starts again at 130,000 and ends at
  // 190,000.
  failAt(130_000);
  expect(verdictAt(189_999)).toEqual({ state: "open", cooldownLeftMs: 1 });
  expect(entries).toMatchObject([
    { ...names, threshold: 5, msg: expect.stringContaining("OPEN") },
    { ...names, cooldownMs: 60_000, msg: expect.stringContaining("REOPENED") },
  ]);

  // Success wipes the opening too, so the four failures that follow are counted from zero.
  breaker.recordSuccessFor(model);
  failAt(190_000, 190_001, 190_002, 190_003);
  expect(verdictAt(190_003)).toEqual({ state: "closed" });
});

it("never stops a call by a fault of its own", () => {
  const { log, entries } = createRecordedLog();
  const breaker = createCircuitBreaker(log, () => {
    throw new Error("no clock");
  });
  breaker.recordFailureFor(model);
  expect(breaker.verdictFor(model)).toEqual({ state: "closed" });
  expect(entries).toMatchObject([{ err: "no clock", ...names }, { err: "no clock" }]);
});
