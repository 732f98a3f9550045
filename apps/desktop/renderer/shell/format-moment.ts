const formatters = new Map<string, Intl.DateTimeFormat>();

/** Chinese times for a Chinese window, else those of the system. What is no time stays as it is stored. */
export function formatMoment(text: string, locale: string, parts: Intl.DateTimeFormatOptions): string {
  const time = Date.parse(text);
  if (Number.isNaN(time)) return text;
  const key = `${locale} ${JSON.stringify(parts)}`;
  let formatter = formatters.get(key);
  if (!formatter) {
    formatter = new Intl.DateTimeFormat(locale === "zh-CN" ? locale : undefined, parts);
    formatters.set(key, formatter);
  }
  return formatter.format(time);
}
