/*
 * Checks how a window size is read out of a provider's refusal, and how an overflow is told from
 * other errors. Each message goes through the extraction three times: as an error's message, as
 * the excerpt of a protocol error, and as a bare string.
 */
import { ProtocolContextOverflowError } from "@tessary/model-protocols";
import { expect, it, test } from "vitest";
import { extractContextWindowFromError, isContextOverflowSeamError } from "./overflow-errors";

test.each([
  ["This model's maximum context length is 128000 tokens. However, you requested 130000.", 128_000],
  ["prompt is too long: 210000 tokens > 200000 maximum", 200_000],
  ["Prompt is too long: 210,000 > 200,000 tokens maximum", 200_000],
  ["the request exceeds the context_window of 32768", 32_768],
  ["context_length_exceeded (status 400)", undefined],
  ["too many tokens", undefined],
])("%s", (message, windowTokens) => {
  expect(extractContextWindowFromError(new Error(message))).toBe(windowTokens);
  expect(extractContextWindowFromError(new ProtocolContextOverflowError("refused", 400, message))).toBe(windowTokens);
  // A bare string names no window even when its text would match, since the extraction reads Error
  // instances alone.
  expect(extractContextWindowFromError(message)).toBeUndefined();
});

it("knows an overflow by name or code, whatever its class", () => {
  expect(isContextOverflowSeamError(new ProtocolContextOverflowError("refused", 400))).toBe(true);
  expect(isContextOverflowSeamError(Object.assign(new Error(), { code: "CONTEXT_OVERFLOW" }))).toBe(true);
  expect(isContextOverflowSeamError(new Error("CONTEXT_OVERFLOW"))).toBe(false);
  // A thrown value may be no object at all.
  expect(isContextOverflowSeamError(undefined)).toBe(false);
});
