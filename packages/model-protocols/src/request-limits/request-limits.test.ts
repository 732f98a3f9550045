/*
 * Checks the rules that keep a request within an endpoint's limits: how large the output cap is,
 * what a refusal is taken to mean, and how long a stream may take to begin. Caps and refusals are
 * tested as plain functions on made-up models and errors. The guards run on fake timers, so their
 * windows pass without waiting.
 */
import type { ThinkingKind } from "@tessary/shared-contracts";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { ProtocolHttpError } from "../failures/protocol-errors";
import { isMaxTokensCapRejection, isThinkingParamRejection } from "./endpoint-refusals";
import { anthropicFallbackCap, applyThinkingMinTotalTokens, resolveStreamingCap } from "./output-cap";
import { createFirstEventGuard, streamWindowMs } from "./stream-window";

beforeEach(() => {
  // Raising a cap to the thinking floor writes a warning, which would clutter the test output.
  vi.spyOn(console, "warn").mockReturnValue();
});

// Without a ceiling or a request the general default holds, and a request above the ceiling comes
// down to it. The last two rows belong together: the kimi-k3 clamp applies only when the request
// names no cap, so 500,000 passes unchanged.
test.each<[ThinkingKind | undefined, number | undefined, number | undefined, number]>([
  [undefined, undefined, undefined, 32_768],
  [undefined, 393_216, undefined, 393_216],
  [undefined, 8192, 10_000, 8192],
  ["kimi-k3", 1_048_576, undefined, 262_144],
  ["kimi-k3", 1_048_576, 500_000, 500_000],
])("a streamed %s answer with ceiling %s and request %s is capped at %i", (thinkingKind, ceiling, maxTokens, cap) => {
  expect(resolveStreamingCap({ thinkingKind, limits: { maxOutputTokens: ceiling } }, { maxTokens })).toBe(cap);
});

test("a model that reasons at length gets room to answer", () => {
  // 4000 lies below this kind's floor of 64,000. Only a level that really asks for thinking lifts
  // it; "off" and "auto" leave it alone.
  const capWith = (level: "high" | "off" | "auto") =>
    applyThinkingMinTotalTokens({ thinkingKind: "claude-4x" }, { thinking: { level } }, 4000);
  expect([capWith("high"), capWith("off"), capWith("auto")]).toEqual([64_000, 4000, 4000]);
});

describe("what an endpoint refuses", () => {
  // The body repeats the message and adds the code 400, a number that must not be mistaken for a
  // limit.
  const refusal = (message: string, status = 400) =>
    new ProtocolHttpError(message, status, JSON.stringify({ error: { message, code: 400 } }));

  // The refused cap is 32,768, so in the first row that number is skipped and 8192 is taken. Where
  // the message names no other number, the fallback of 16,384 applies.
  test.each([
    ["max_tokens: 32768 > 8192, which is the maximum allowed", 8192],
    ["max_tokens 65536 exceeds the allowed 64000", 65_536],
    ["the max completion tokens are 4096", 4096],
    ["max_tokens 32768 is too large", 16_384],
    ["max_tokens is too large", 16_384],
  ])("%s: next cap %i", (message, cap) => {
    expect(isMaxTokensCapRejection(refusal(message))).toBe(true);
    expect(isMaxTokensCapRejection(refusal(message, 500))).toBe(false);
    expect(anthropicFallbackCap(refusal(message), 32_768)).toBe(cap);
  });

  // The third message has all the words of a refusal, but "limit" rules it out. The last one lacks
  // a word such as "parameter" or "field".
  test.each([
    ["Unsupported parameter: 'thinking'", true],
    ["invalid field reasoning_effort", true],
    ["invalid parameter: thinking budget exceeds the limit", false],
    ["thinking is invalid", false],
  ])("%s: thinking is refused %s", (message, refused) => {
    expect(isThinkingParamRejection(refusal(message))).toBe(refused);
  });
});

describe("the time a stream has to begin", () => {
  test("follows the key, then the lane", () => {
    expect(streamWindowMs({ timeoutSeconds: 30 }, { lane: "background" })).toBe(30_000);
    expect(streamWindowMs({}, { lane: "background" })).toBe(240_000);
    expect(streamWindowMs({}, {})).toBe(60_000);
  });

  test("ends the attempt unless something arrives", () => {
    // Has to come before the guards are created, since each sets its timer at once.
    vi.useFakeTimers();
    try {
      const caller = new AbortController();
      const silent = createFirstEventGuard(caller.signal, 1000);
      const begun = createFirstEventGuard(caller.signal, 1000);
      begun.clearTimer();
      vi.advanceTimersByTime(1000);
      expect(silent.timedOut).toBe(true);
      expect(silent.signal.reason).toBe(silent.timeoutError);
      expect(begun.signal.aborted).toBe(false);

      caller.abort("enough");
      expect(begun.signal.reason).toBe("enough");
      // The caller has already aborted, so this guard takes over the reason at creation and stops
      // its timer. That is why it does not count as timed out after the window.
      const late = createFirstEventGuard(caller.signal, 1000);
      vi.advanceTimersByTime(1000);
      expect([late.signal.reason, late.timedOut]).toEqual(["enough", false]);
    } finally {
      vi.useRealTimers();
    }
  });
});
