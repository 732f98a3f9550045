import type { Lookup } from "../locales/translate";

const MINUTE_MS = 60_000;

/** Each unit is counted in whole ones of the unit before it. */
const UNITS: readonly { key: string; until: number }[] = [
  { key: "timeline.timeMinutesAgo", until: 60 },
  { key: "timeline.timeHoursAgo", until: 24 },
  { key: "timeline.timeDaysAgo", until: 30 },
  { key: "timeline.timeMonthsAgo", until: 12 },
];

/** `timestamp` in seconds since 1970. */
export function formatRelativeTime(timestamp: number, t: Lookup): string {
  let value = Math.floor((Date.now() - timestamp * 1000) / MINUTE_MS);
  if (value < 1) return t("timeline.timeJustNow");
  for (const { key, until } of UNITS) {
    if (value < until) return t(key, { value });
    value = Math.floor(value / until);
  }
  return t("timeline.timeYearsAgo", { value });
}
