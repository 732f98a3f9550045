const formatters = new Map<string, Intl.DateTimeFormat>();

/**
 * Chinese times for a Chinese window, else those of the system: 06:05, or 6:05 AM. What is no time stays as it is stored.
 */
export function formatMoment(text: string, locale: string, parts: Intl.DateTimeFormatOptions): string {
  const time = Date.parse(text);
  if (Number.isNaN(time)) return text;
  const key = `${locale} ${JSON.stringify(parts)}`;
  let formatter = formatters.get(key);
  if (!formatter) {
    const region = locale === "zh-CN" ? locale : undefined;
    formatter = new Intl.DateTimeFormat(region, parts);
    if (parts.hour && formatter.resolvedOptions().hour12) {
      formatter = new Intl.DateTimeFormat(region, { ...parts, hour: "numeric" });
    }
    formatters.set(key, formatter);
  }
  return formatter.format(time);
}
