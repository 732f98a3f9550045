/*
 * Checks the sorting of agent failures from end to end: each row's message and standard error go
 * through classifyCliError, and the shared classifier must then give the expected kind.
 */
import { classifyGenerationFailure } from "@tessary/model-protocols";
import { expect, it } from "vitest";
import { classifyCliError } from "./failures";

const REFUSED = "permission that headless mode cannot prompt for";

// Several rows pin the order of the checks: a login failure beats a quota message beside it. The
// time stamp row holds 4291 and 14290, where 429 is part of a longer number, so it stays a server
// error.
it.each([
  ["Authentication required", "quota exceeded", "auth", /interactive login/],
  ["failed", "rpc status: 401 denied", "auth", /interactive login/],
  ["failed", "http 429: slow down", "quota", /^failed$/],
  ["Rate-limit reached", "", "quota", /Rate/],
  ["failed", "at 2026-01-02T10:42:91.4291 pid 14290", "server", /^failed$/],
  ["Unknown model x", "", "schema", /Unknown/],
  ["failed", `the "run_command" ${REFUSED}`, "other", /built-in agy tool/],
  ["failed", "No output produced", "other", /built-in agy tool/],
  ["permission check failed for mcp(novel-writing/write_file)", "", "other", /MCP bridge tool/],
  ["permission check failed for command: ls", `the "mcp" ${REFUSED}`, "other", /MCP bridge tool/],
  ["failed", "CONTEXT_LENGTH exceeded", "overflow", /^failed$/],
])("sorts %j with %j on standard error as %s", (message, excerpt, kind, text) => {
  const error = classifyCliError(message, excerpt);
  expect(classifyGenerationFailure(error).kind).toBe(kind);
  expect(error.message).toMatch(text);
});
