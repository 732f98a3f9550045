/*
 * Checks how an error inside a reply gets its status and message, and that the key from the
 * request headers is masked in both message and excerpt.
 */
import { expect, test } from "vitest";
import { errorInReply } from "./error-in-reply";

test.each([
  [{ type: "overloaded_error", message: "Overloaded" }, 503, "overloaded_error: Overloaded"],
  [{ type: "new_error" }, 502, "Anthropic stream error: new_error"],
  [undefined, 502, "Anthropic stream error: stream_error"],
  [{ code: 429, message: "Slow down" }, 429, "stream_error: Slow down"],
  [{ type: "authentication_error", message: "bad key sk-very-secret" }, 401, "authentication_error: bad key ***"],
])("%j stands for status %i", (error, status, message) => {
  // An undefined error drops out of the JSON, so the empty reply itself is read as the error.
  const failure = errorInReply("Anthropic", JSON.stringify({ error }), { "x-api-key": "sk-very-secret" });
  expect(failure).toMatchObject({ status, message });
  expect(failure.bodyExcerpt).not.toContain("secret");
});
