/** A time stamp as older versions wrote it: a blank between date and time, and any number of decimals. */
const PYAML_TIMESTAMP_RE = /^(\d{4}-\d{2}-\d{2}) (\d{2}:\d{2}:\d{2})(?:\.(\d+))?(?: ?(?:\+00:00|Z))?$/;

/** Puts a time stamp of an older version into today's form. Everything else comes back as it is. */
export function normalizeMetaTimestamp(value: unknown): unknown {
  const [, date, time, decimals] = (typeof value === "string" && PYAML_TIMESTAMP_RE.exec(value)) || [];
  if (!date) return value;
  return `${date}T${time}${decimals ? `.${decimals.padEnd(3, "0").slice(0, 3)}` : ""}Z`;
}
