/*
 * Checks when the background lane asks again, how long it waits, and when it gives up. The timer
 * is replaced by one that returns at once and records the wait, so minutes pass in no time and the
 * waits can be compared exactly.
 */
import { CircuitOpenError, FallbackChainExhaustedError, ProtocolHttpError } from "@tessary/model-protocols";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { GenerateCall, GenerateFunction } from "../contracts/model-call";
import { onBackgroundLane } from "./chain-parts";

const waits: number[] = [];
/**
 * Runs in the middle of a wait, for what has to happen between two attempts.
 */
let whileWaiting: (() => void) | undefined;
vi.mock("node:timers/promises", () => ({
  setTimeout: async (ms: number) => {
    waits.push(ms);
    whileWaiting?.();
  },
}));

const reply = { content: "好的", finishReason: "stop" as const };
const generate = vi.fn<GenerateFunction>();
/**
 * Each call gets a fresh lane unless one is passed in; the lane remembers earlier failures, so
 * tests about that memory share one.
 */
const ask = (call: Partial<GenerateCall> = {}, lane = onBackgroundLane(generate, "s1")) => {
  const abort = new AbortController().signal;
  return lane({ messages: [], systemPrompt: "", tools: [], abort, ...call });
};

beforeEach(() => {
  waits.length = 0;
  whileWaiting = undefined;
});
afterEach(() => generate.mockReset());

it("outlasts an overload, and waits for a model that is left alone", async () => {
  generate
    .mockRejectedValueOnce(new CircuitOpenError("k", "m", 45_000))
    .mockRejectedValueOnce(new ProtocolHttpError("overloaded", 529))
    .mockRejectedValueOnce(new FallbackChainExhaustedError([], 40_000))
    .mockResolvedValue(reply);
  expect(await ask()).toBe(reply);
  // A cooldown named by the error is waited for as it is and uses up none of the lane's own two
  // pauses, so the overload in between still gets the first, 20 seconds.
  expect(waits).toEqual([45_000, 20_000, 40_000]);
});

it("outlasts a minute without a network, but no longer, and asks no more after what will not pass", async () => {
  const overload = new ProtocolHttpError("overloaded", 503);
  generate.mockRejectedValue(overload);
  const lane = onBackgroundLane(generate, "s1");
  await expect(ask({}, lane)).rejects.toBe(overload);
  await expect(ask({}, lane)).rejects.toBe(overload);
  expect(waits).toEqual([20_000, 60_000]);
  // The first call asks three times, around the two pauses. The second finds none left and asks
  // once, which makes four.
  expect(generate).toHaveBeenCalledTimes(4);

  generate.mockReset().mockRejectedValue(new ProtocolHttpError("no such model", 404));
  await expect(ask()).rejects.toThrow("no such model");
  expect(generate).toHaveBeenCalledOnce();
});

it("does not wait for a model that has refused the key", async () => {
  const lane = onBackgroundLane(generate, "s1");
  generate
    .mockRejectedValueOnce(new ProtocolHttpError("no such account", 401))
    .mockRejectedValueOnce(new CircuitOpenError("k", "m", 60_000));
  await expect(ask({}, lane)).rejects.toThrow("no such account");
  // The refusal marks the lane as hopeless, and an error with a cooldown does not lift that, so
  // the 60 seconds are not waited for.
  await expect(ask({}, lane)).rejects.toThrow(CircuitOpenError);
  expect(waits).toEqual([]);
});

it("never begins an answer anew of which the reader holds a part, or that is not wanted any more", async () => {
  generate.mockImplementation(async ({ onDelta }) => {
    onDelta?.({ type: "text", delta: "夜" });
    throw new ProtocolHttpError("overloaded", 503);
  });
  // The callback does nothing but must be there: the lane notices a begun answer only through the
  // pieces it passes on.
  await expect(ask({ onDelta: () => undefined })).rejects.toThrow("overloaded");
  expect(generate).toHaveBeenCalledOnce();

  const stop = new AbortController();
  whileWaiting = () => stop.abort();
  generate.mockReset().mockRejectedValue(new ProtocolHttpError("overloaded", 503));
  // The replaced timer ignores the signal and returns normally, so the abort has to be noticed
  // after the wait, before a second attempt.
  await expect(ask({ abort: stop.signal })).rejects.toMatchObject({ name: "AbortError" });
  expect(generate).toHaveBeenCalledOnce();
});
