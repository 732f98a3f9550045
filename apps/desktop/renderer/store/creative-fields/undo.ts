import type { CreativeFieldKey } from "@tessary/shared-contracts";
import type { FieldValues } from "./field-values";

export interface FieldUndoEntry {
  field: CreativeFieldKey;
  /** The value to put back; absent when there was none. */
  data: unknown;
}

/** One history for all fields. Both lists are oldest first and together never hold more than 30 entries. */
export interface FieldHistory {
  fieldUndoStack: readonly FieldUndoEntry[];
  fieldRedoStack: readonly FieldUndoEntry[];
}

export const EMPTY_HISTORY: FieldHistory = { fieldUndoStack: [], fieldRedoStack: [] };

const MAX_ENTRIES = 30;

/** What was undone before is gone once something new is written. */
export const withNewEntries = ({ fieldUndoStack }: FieldHistory, entries: readonly FieldUndoEntry[]): FieldHistory => ({
  fieldUndoStack: [...fieldUndoStack, ...entries].slice(-MAX_ENTRIES),
  fieldRedoStack: [],
});

/** Takes the last entry of one list. The field's present value goes to the end of the other, so that it can come back. */
export function stepBack(
  entries: readonly FieldUndoEntry[],
  reverse: readonly FieldUndoEntry[],
  values: FieldValues["creativeFields"],
) {
  const last = entries.at(-1);
  if (!last) return undefined;
  const { field, data } = last;
  return { field, data, left: entries.slice(0, -1), reverse: [...reverse, { field, data: values[field] }] };
}
