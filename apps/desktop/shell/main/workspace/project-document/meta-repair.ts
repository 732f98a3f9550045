import { randomUUID } from "node:crypto";
import { isFilledText, isRecord } from "@tessary/shared-contracts";

/** Gives a damaged document, in place, what every document must have and its lost lines may have held. */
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
