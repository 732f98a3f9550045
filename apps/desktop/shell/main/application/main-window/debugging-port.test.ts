/*
 * Checks which port each setting yields and whether it leaves a warning behind.
 */
import { expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { debuggingPort } from "./debugging-port";

// "00" is not the exact text "0", so it passes the digit test and fails the range as 0.
it.each([
  [undefined, 9222, undefined],
  ["", 9222, undefined],
  ["0", undefined, undefined],
  ["08080", 8080, undefined],
  ["00", 9222, "out of range"],
  ["65536", 9222, "out of range"],
  ["abc", 9222, "must be a decimal number"],
  ["-1", 9222, "must be a decimal number"],
])("reads %j as %j", (value, port, warning) => {
  const { log, entries } = createRecordedLog();
  expect(debuggingPort(value, log)).toBe(port);
  // Rows without a warning demand an empty log.
  expect(entries).toEqual(warning ? [expect.objectContaining({ value, msg: expect.stringContaining(warning) })] : []);
});
