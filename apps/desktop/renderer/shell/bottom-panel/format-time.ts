/** The time of day to the second. `value` is an ISO 8601 text. */
export const formatTime = (value: string, locale: string): string =>
  new Date(value).toLocaleTimeString(locale, {
    hour: "2-digit",
    minute: "2-digit",
    second: "2-digit",
    hourCycle: "h23",
  });
