/*
 * Pins down which answers count as a refusal and which words are given for it.
 */
import { expect, it } from "vitest";
import { refusalText } from "./refusal-text";

// An empty string is a refusal without a reason, undefined is none: toBe keeps the two apart.
it.each([
  [new Error("fetch failed", { cause: new Error("offline") }), "fetch failed: offline"],
  [{ ok: false, error: "disk full" }, "disk full"],
  [{ ok: false, reason: "not-found" }, "not-found"],
  [{ status: "rejected", code: "project_run_active" }, "project_run_active"],
  [{ status: "error", message: "额度已用完" }, "额度已用完"],
  [false, ""],
  [null, ""],
  [undefined, undefined],
  [{ ok: true }, undefined],
  [{ status: "completed" }, undefined],
  [[], undefined],
])("%j is refused because of %j", (answer, reason) => expect(refusalText(answer)).toBe(reason));
