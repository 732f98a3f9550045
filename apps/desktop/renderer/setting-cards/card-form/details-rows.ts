import { recordOf } from "@tessary/shared-contracts";
import type { CardRecord } from "../card-paths";

/** An entry of the free details while it is edited. */
export interface DetailsRow {
  /** Keeps the row's fields apart while others come and go. */
  id: number;
  key: string;
  text: string;
  /** The key under which the row was last stored. */
  storedKey?: string;
  /** What the rows were made of; missing in one that the author has added. */
  loaded?: { text: string; value: unknown };
}

const valueToText = (value: unknown): string =>
  typeof value === "string" ? value : value === undefined ? "" : JSON.stringify(value);

export const detailsRows = (details: unknown): DetailsRow[] =>
  Object.entries(recordOf(details) ?? {}).map(([key, value], id) => {
    const text = valueToText(value);
    return { id, key, text, storedKey: key, loaded: { text, value } };
  });

/**
 * The record that the rows stand for. Of equal keys the first row counts. A value that was left alone keeps its kind: only
 * an edited one becomes a text. Clearing a key does not remove the entry, since that is what the delete button is for.
 */
export function detailsOf(rows: readonly DetailsRow[]): CardRecord {
  const details = new Map<string, unknown>();
  for (const { key, text, storedKey, loaded } of rows) {
    const name = key.trim() || storedKey;
    if (name === undefined || details.has(name)) continue;
    details.set(name, loaded?.text === text ? loaded.value : text);
  }
  return Object.fromEntries(details);
}

export const withSavedKeys = (rows: readonly DetailsRow[]): DetailsRow[] =>
  rows.map((row) => ({ ...row, storedKey: row.key.trim() || row.storedKey }));

/** Whether a row above has the same key, so that this one is not stored. */
export const isDuplicate = (rows: readonly DetailsRow[], at: number): boolean => {
  const key = rows[at]?.key.trim();
  return Boolean(key) && rows.findIndex((row) => row.key.trim() === key) < at;
};
