/** `time` in milliseconds since the epoch. */
export const formatSavedAt = (time: number, locale: string): string =>
  new Date(time).toLocaleTimeString(locale, { hour: "2-digit", minute: "2-digit" });
