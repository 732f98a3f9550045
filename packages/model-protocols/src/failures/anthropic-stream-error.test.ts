/*
 * Checks which status and message a stream's error event gets for a known type, an unknown one and
 * no error at all.
 */
import { expect, test } from "vitest";
import { anthropicStreamError } from "./anthropic-stream-error";

test.each([
  [{ type: "overloaded_error", message: "Overloaded" }, 503, "overloaded_error: Overloaded"],
  [{ type: "new_error" }, 502, "Anthropic stream error: new_error"],
  [undefined, 502, "Anthropic stream error: stream_error"],
])("%j stands for status %i", (error, status, message) => {
  expect(anthropicStreamError(error)).toMatchObject({ status, message });
});
