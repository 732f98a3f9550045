import type { Lookup } from "../locales/translate";

const MINUTE_MS = 60_000;

/** Each unit is counted in whole ones of the unit before it. */
const UNITS: readonly { key: string; until: number }[] = [
  { key: "timeline.timeMinutesAgo", until: 60 },
  { key: "timeline.timeHoursAgo", until: 24 },
  { key: "timeline.timeDaysAgo", until: 30 },
  { key: "timeline.timeMonthsAgo", until: 12 },
];
const UNITS_UNTIL_DAYS = UNITS.slice(0, 2);

/** `timestamp` in seconds since 1970. */
export const formatRelativeTime = (timestamp: number, t: Lookup): string =>
  inLargestUnit(timestamp, t, UNITS, "timeline.timeYearsAgo");

/** The same for the newest few of a list: it stops at days. */
export const relativeTime = (timestamp: number, t: Lookup): string =>
  inLargestUnit(timestamp, t, UNITS_UNTIL_DAYS, "timeline.timeDaysAgo");

function inLargestUnit(timestamp: number, t: Lookup, units: typeof UNITS, largest: string): string {
  let value = Math.floor((Date.now() - timestamp * 1000) / MINUTE_MS);
  if (value < 1) return t("timeline.timeJustNow");
  for (const { key, until } of units) {
    if (value < until) return t(key, { value });
    value = Math.floor(value / until);
  }
  return t(largest, { value });
}
