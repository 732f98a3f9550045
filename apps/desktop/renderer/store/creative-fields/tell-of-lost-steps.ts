import {
  applyEdits,
  type CreativeFieldKey,
  carryOver,
  carryOverWriting,
  changedRange,
  creativeFieldKeys,
  editsBetween,
  editsWithFormer,
  FIELD_TO_KEY,
  saysTheSame,
  type ValueEdit,
  valuesAlong,
} from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppStore } from "../app-store";
import { useToastStore } from "../toasts";
import type { FieldValues } from "./field-values";
import type { FieldUndoEntry } from "./undo";

/** The author may sit at another page, or come back to a machine that was asleep. */
const SHOWN_MS = 60_000;

/**
 * Another program, such as one that synchronises folders, can bring a plan that knows nothing of what the author planned
 * here last. `former` are the fields from before.
 */
export function tellOfLostSteps({ getState }: Pick<AppStore, "getState">, former: FieldValues["creativeFields"]): void {
  const { creativeFields, fieldUndoStack } = getState();
  const isLost = (step: FieldUndoEntry) => {
    const [before, now] = [former[step.field], creativeFields[step.field]];
    return before !== now && isIn(step, before) && !isIn(step, now) && !keepsWords(step, now);
  };
  const lost = fieldUndoStack.filter(isLost);
  if (lost.length === 0) return;

  offerToPutBack({ getState }, [...new Set(lost.map(({ field }) => field))], (field, present) => {
    const steps = lost.filter((step) => step.field === field);
    const withStep = (value: unknown, { before, after }: FieldUndoEntry) =>
      carryOverWriting(before, after, value).value;
    return steps.reduce(withStep, present);
  });
}

/** The same for a plan that was replaced while the project was closed. */
export async function tellOfReplacedPlan(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  projectPath: string,
): Promise<void> {
  const plan = await desktop.takeReplacedPlan(projectPath);
  if (!plan || getState().currentProject?.path !== projectPath) return;
  const { creativeFields } = getState();
  const ownValue = (field: CreativeFieldKey) => plan[FIELD_TO_KEY[field]];
  const lost = creativeFieldKeys.filter(
    (field) => ownValue(field) !== undefined && !saysTheSame(ownValue(field), creativeFields[field]),
  );
  if (lost.length === 0) return;
  // What others have added stays.
  const isRemoval = ({ value, behind }: ValueEdit) => value === undefined && behind === undefined;
  offerToPutBack({ getState }, lost, (field, present) => {
    const edits = editsBetween(present, ownValue(field));
    return applyEdits(
      present,
      edits.filter((edit) => !isRemoval(edit)),
    ).value;
  });
}

/** `withChanges` answers a field as it is then with the author's changes. */
export function offerToPutBack(
  { getState }: Pick<AppStore, "getState">,
  fields: readonly CreativeFieldKey[],
  withChanges: (field: CreativeFieldKey, present: unknown) => unknown,
): void {
  const { resolvedLocale, currentProject } = getState();
  const putBack = () => {
    if (getState().currentProject?.path !== currentProject?.path) return;
    for (const field of fields) getState().updateField(field, withChanges(field, getState().creativeFields[field]));
  };
  const t = (key: string, values = {}) => translate(resolvedLocale, key, values);
  const names = fields.map((field) => t(`creative.tabs.${field}`)).join(t("common.listSeparator"));
  const action = { label: t("creative.field.putBack"), onClick: putBack };
  useToastStore.getState().showToast(t("creative.field.replaced", { fields: names }), "warning", SHOWN_MS, action);
}

const isIn = ({ before, after }: FieldUndoEntry, value: unknown): boolean =>
  saysTheSame(carryOver(before, after, value), value);

const CHARS_BEFORE = 8;

/** Whoever has gone on writing in the author's text has lost nothing of it. */
function keepsWords({ before, after }: FieldUndoEntry, value: unknown): boolean {
  return editsWithFormer(before, after).every((edit) => {
    const there = valuesAlong(edit.path, value)[edit.path.length];
    if (typeof edit.value !== "string" || typeof there !== "string") {
      return saysTheSame(applyEdits(value, [edit]).value, value);
    }
    const former = typeof edit.former === "string" ? edit.former : "";
    const { from, formerEnd, end } = changedRange([...former], [...edit.value]);
    // With what stands before them: any text can hold a single letter.
    const words = [...edit.value].slice(Math.max(0, from - CHARS_BEFORE), end).join("");
    if (end > from) return there.includes(words) && !former.includes(words);
    return !there.includes([...former].slice(from, formerEnd).join(""));
  });
}
