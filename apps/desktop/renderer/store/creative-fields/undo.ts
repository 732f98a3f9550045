import { type CreativeFieldKey, carryOver } from "@tessary/shared-contracts";
import type { FieldValues } from "./field-values";

export interface FieldUndoEntry {
  field: CreativeFieldKey;
  /** The field's value before and after the step; absent when there was none. */
  before: unknown;
  after: unknown;
  /** The same for what a single gesture has written into several fields: that is undone and redone at once. */
  gesture?: object;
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

const fieldsOfGesture = (step: FieldUndoEntry, steps: readonly FieldUndoEntry[]): CreativeFieldKey[] =>
  step.gesture ? steps.filter(({ gesture }) => gesture === step.gesture).map(({ field }) => field) : [step.field];

/** The last step goes to the other list. What others have written since it was made stays as it is. */
export function undoLast({ fieldUndoStack, fieldRedoStack }: FieldHistory, values: FieldValues["creativeFields"]) {
  const step = fieldUndoStack.at(-1);
  if (!step) return undefined;
  return {
    field: step.field,
    fields: fieldsOfGesture(step, fieldUndoStack),
    data: carryOver(step.after, step.before, values[step.field]),
    history: { fieldUndoStack: fieldUndoStack.slice(0, -1), fieldRedoStack: [...fieldRedoStack, step] },
  };
}

export function redoLast({ fieldUndoStack, fieldRedoStack }: FieldHistory, values: FieldValues["creativeFields"]) {
  const step = fieldRedoStack.at(-1);
  if (!step) return undefined;
  return {
    field: step.field,
    fields: fieldsOfGesture(step, fieldRedoStack),
    data: carryOver(step.before, step.after, values[step.field]),
    history: { fieldUndoStack: [...fieldUndoStack, step], fieldRedoStack: fieldRedoStack.slice(0, -1) },
  };
}

/** The step that ended in this value was refused. The author can make it again, once it is allowed. */
export function withStepToRedo({ fieldUndoStack, fieldRedoStack }: FieldHistory, after: unknown): FieldHistory {
  const refused = fieldUndoStack.filter((step) => step.after === after);
  return {
    fieldUndoStack: fieldUndoStack.filter((step) => step.after !== after),
    fieldRedoStack: [...refused, ...fieldRedoStack],
  };
}
