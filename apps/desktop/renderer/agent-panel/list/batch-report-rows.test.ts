import { expect, it } from "vitest";
import { isErrorOutput, truncateByCodePoints } from "./batch-report-rows";

it.each([
  ["  Errors were found", true],
  ["第二场保存失败，已重试", true],
  ["the error： disk is full", true],
  ["no error was found", false],
  ["ok", false],
  [undefined, false],
])("%o counts as a failure: %o", (output, isError) => expect(isErrorOutput(output)).toBe(isError));

it("cuts a long output between characters", () => {
  expect(truncateByCodePoints("灯🏮🏮", 3)).toBe("灯🏮🏮");
  expect(truncateByCodePoints("灯🏮🏮", 2)).toBe("灯🏮…");
});
