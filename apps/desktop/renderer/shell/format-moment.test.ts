/*
 * Checks both locale branches and the fallback for text that is no time. The moment is built in
 * local time, so the expected hour holds in any time zone.
 */
import { expect, test } from "vitest";
import { formatMoment } from "./format-moment";

test("every form of a moment is written, in a Chinese window and by the system's habits", () => {
  const time = new Date(2026, 1, 3, 6, 5).toISOString();
  const clock = { hour: "2-digit", minute: "2-digit" } as const;
  expect(formatMoment(time, "zh-CN", clock)).toBe("06:05");
  expect(formatMoment(time, "en-US", clock)).toMatch(/^0?6.05/);
  expect(formatMoment(time, "en-US", { dateStyle: "short", timeStyle: "short" })).toContain("05");
  expect(formatMoment("some day", "en-US", clock)).toBe("some day");
});
