/*
 * Pins down how a thrown value becomes a failure kind, a verdict on trying another model and a
 * short reason. Most errors go straight to the classifier, while one first passes through the
 * delta callback, whose mark outranks the error's class.
 */
import { expect, test, vi } from "vitest";
import { invokeOnDelta } from "../delta-callback";
import { classifyGenerationFailure, markContextOverflowError } from "./classify-failure";
import {
  FallbackChainExhaustedError,
  ProtocolContextOverflowError,
  ProtocolHttpError,
  ProtocolTimeoutError,
  StreamInterruptedError,
} from "./protocol-errors";

const http = (status: number, body?: string) => new ProtocolHttpError("no", status, body);
/**
 * Depth counts the wrappers: 2 gives an outer error around another outer error around the cause.
 */
const causedBy = (cause: unknown, depth: number): Error =>
  new Error("outer", { cause: depth > 1 ? causedBy(cause, depth - 1) : cause });

// Statuses 400 and 500 in the first two rows do not decide, because the bodies tell of an
// overflow. Four wrappers still let the refused connection be found; a fifth puts it out of reach.
test.each([
  [http(400, '{"code":"context_length_exceeded"}'), "overflow", false],
  [http(500, "maximum context length is 8192"), "overflow", false],
  [new StreamInterruptedError({ message: "gone", accumulatedText: "从前" }), "interrupted", false],
  [new DOMException("stopped", "AbortError"), "abort", false],
  [causedBy(new ProtocolTimeoutError("late"), 2), "timeout", true],
  [http(408), "timeout", true],
  [http(403), "auth", true],
  [http(402), "quota", true],
  [http(503), "server", true],
  [http(412), "other", false],
  [new TypeError("fetch failed", { cause: new Error("read ECONNRESET") }), "network", true],
  [causedBy(new Error("connect ECONNREFUSED"), 4), "network", true],
  [causedBy(new Error("connect ECONNREFUSED"), 5), "other", false],
  ["just a text", "other", false],
])("%s is of kind %s", (error, kind, eligible) => {
  expect(classifyGenerationFailure(error)).toMatchObject({ kind, eligible });
});

test("an error of the caller's own code stays what it is and is never blamed on the provider", () => {
  vi.spyOn(console, "error").mockReturnValue();
  // Unmarked, this class would count as an eligible timeout. The mark sits on the object itself,
  // so the same one must be classified below.
  const fault = new ProtocolTimeoutError("thrown by the page");
  const deliver = () =>
    invokeOnDelta(
      () => {
        throw fault;
      },
      { type: "text", delta: "从前" },
    );
  expect(deliver).toThrow(fault);
  expect(classifyGenerationFailure(fault).kind).toBe("program");
});

test("reasons are short, and the chain's message lists them", () => {
  // 450 characters less the cap of 300 leave 150; the kind's prefix is not counted.
  const { reason } = classifyGenerationFailure(new Error("x".repeat(450)));
  expect(reason).toBe(`other: ${"x".repeat(300)}…(+150 chars)`);
  expect(classifyGenerationFailure(new Error("[k1/vendor/m1] no")).reason).toBe("other: no");
  const attempt = { keyId: "k1", modelId: "m1", reason: classifyGenerationFailure(http(503)).reason };
  expect(new FallbackChainExhaustedError([attempt, attempt]).message).toBe(
    "Fallback chain exhausted: [k1/m1] server: HTTP 503: no; [k1/m1] server: HTTP 503: no",
  );
});

test("an overflow leaves with its own class", () => {
  // Only the body reveals the overflow, since the message is just "no".
  const marked = markContextOverflowError(http(400, "prompt is too long"));
  expect(marked).toBeInstanceOf(ProtocolContextOverflowError);
  expect(marked).toMatchObject({ code: "CONTEXT_OVERFLOW", status: 400, bodyExcerpt: "prompt is too long" });
});
