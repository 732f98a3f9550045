import { randomUUID } from "node:crypto";
import { isFilledText, isRecord } from "@tessary/shared-contracts";

/** A time stamp as older versions wrote it: a blank between date and time, and any number of decimals. */
const PYAML_TIMESTAMP_RE = /^(\d{4}-\d{2}-\d{2}) (\d{2}:\d{2}:\d{2})(?:\.(\d+))?(?: ?(?:\+00:00|Z))?$/;

/** Puts a time stamp of an older version into today's form. Everything else comes back as it is. */
export function normalizeMetaTimestamp(value: unknown): unknown {
  const [, date, time, decimals] = (typeof value === "string" && PYAML_TIMESTAMP_RE.exec(value)) || [];
  if (!date) return value;
  return `${date}T${time}${decimals ? `.${decimals.padEnd(3, "0").slice(0, 3)}` : ""}Z`;
}

/** Gives a salvaged document, in place, what every document must have and its lost lines may have held. */
export function repairMetaDefaults(document: Record<string, unknown>): void {
  const now = new Date().toISOString();
  const meta = isRecord(document.meta) ? document.meta : {};
  document.meta = meta;
  if (!isFilledText(meta.id)) meta.id = randomUUID();
  if (!isFilledText(meta.name)) meta.name = "Untitled";
  if (meta.type !== "script" && meta.type !== "novel") meta.type = "novel";
  if (typeof meta.version !== "number") meta.version = 0;
  if (typeof meta.created_at !== "string") meta.created_at = now;
  if (typeof meta.updated_at !== "string") meta.updated_at = now;

  const storyboard = isRecord(document.storyboard) ? document.storyboard : {};
  document.storyboard = storyboard;
  if (!Array.isArray(storyboard.shots)) storyboard.shots = [];
}
