/*
 * Checks the wording of ages at the edges of their units, with the clock held still and a `Lookup`
 * that answers the key and its values instead of a translation.
 */
import { expect, it, vi } from "vitest";
import type { Lookup } from "../locales/translate";
import { formatRelativeTime, relativeTime } from "./relative-time";

const MINUTE = 60;
const DAY = 24 * 60 * MINUTE;

it.each([
  [-DAY, "timeJustNow"],
  [59, "timeJustNow"],
  [59 * MINUTE + 59, "timeMinutesAgo 59"],
  [60 * MINUTE, "timeHoursAgo 1"],
  [29 * DAY, "timeDaysAgo 29"],
  [359 * DAY, "timeMonthsAgo 11"],
  [360 * DAY, "timeYearsAgo 1"],
])("an age of %i seconds reads %s", (age, text) => {
  vi.spyOn(Date, "now").mockReturnValue(1_800_000_000_000);
  expect(formatRelativeTime(1_800_000_000 - age, named)).toBe(text);
  // Both functions agree below 30 days; from there `relativeTime` keeps counting days, so 359 days
  // read "timeDaysAgo 359".
  if (age < 30 * DAY) expect(relativeTime(1_800_000_000 - age, named)).toBe(text);
  else expect(relativeTime(1_800_000_000 - age, named)).toBe(`timeDaysAgo ${age / DAY}`);
});

const named: Lookup = (key, values) => [key.replace("timeline.", ""), ...Object.values(values ?? {})].join(" ");
