/*
 * Pins the rounding down, the clamp at zero and the step from seconds to minutes.
 */
import { expect, it } from "vitest";
import { formatElapsedMs } from "./format-elapsed";

it("writes elapsed times without hours", () => {
  const times = [-5, 999, 59_999, 60_000, 725_400, 3_600_000].map(formatElapsedMs);
  expect(times).toEqual(["0s", "0s", "59s", "1m00s", "12m05s", "60m00s"]);
});
