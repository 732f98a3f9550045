import {
  type CreativeFieldKey,
  errorMessage,
  FIELD_TO_KEY,
  type FieldValue,
  fieldEditsTo,
  givenFields,
  type ProjectDocument,
  saysTheSame,
  unplannedValue,
} from "@tessary/shared-contracts";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";
import type { FieldEdits } from "../field-sync/field-edits";
import type { PlannedField, StoredFieldNeeds } from "./stored-field";

export interface ProjectedFieldNeeds extends StoredFieldNeeds {
  fieldEdits: Pick<FieldEdits, "onFieldEdited">;
}

/** What a field would hold after an agent's edits. */
export interface Projection<Field extends CreativeFieldKey> {
  value: FieldValue<Field>;
  /** The document before the edits. */
  document: ProjectDocument;
  /** What the model is to learn beside the answer. */
  note?: string;
}

export interface Answer {
  output: string;
  metadata?: Record<string, unknown>;
}

export interface FieldUpdate<Field extends CreativeFieldKey, Projected extends Projection<Field>> {
  toolId: string;
  field: Field;
  label: string;
  /** Why the field changed, for its history. */
  editReason: string;
  /** Reads the stored field and applies the edits to it. A text is the refusal that the model reads. */
  project(projectDir: string): Projected | string;
  applied(projected: Projected): Answer;
  ready(projected: Projected): Answer;
  failed(reason: string): string;
  /** With it a refused write is not lost: the author gets the value for review, under this text. */
  leftToAuthor?(reason: string): string;
}

/** Writes an agent's edits of one field at once, under the project's lock, or proposes them to the author. */
export async function writeOrPropose<Field extends CreativeFieldKey, Projected extends Projection<Field>>(
  { projectDocuments, fieldEdits, log }: ProjectedFieldNeeds,
  update: FieldUpdate<Field, Projected>,
  { projectDir, autoApply }: { projectDir: string; autoApply: boolean },
): Promise<ToolReply> {
  const { toolId: title, field, editReason: reason } = update;
  if (!autoApply) {
    await projectDocuments.readAhead(projectDir);
    return proposeField(title, update, update.project(projectDir), update.ready);
  }

  let projected: Projected | string | undefined;
  try {
    return await withProjectLock(projectDir, () => {
      projected = update.project(projectDir);
      return answerFor(title, update, projected, (edited) => {
        fieldEdits.onFieldEdited(projectDir, field, edited.value, { source: "agent", reason });
        return update.applied(edited);
      });
    });
  } catch (error) {
    const err = errorMessage(error);
    log.warn({ err, projectDir }, `[${field}] autoApply landing failed`);
    const { leftToAuthor } = update;
    if (!leftToAuthor || projected === undefined) return refusal(title, update.failed(err), "write_failed");
    return proposeField(title, update, projected, () => ({ output: leftToAuthor(err) }));
  }
}

type NamedField<Field extends CreativeFieldKey> = Pick<PlannedField<Field>, "field" | "label">;

/** Lays what is new in a field before the author. A text is the refusal that the model reads. */
export const proposeField = <Field extends CreativeFieldKey, Projected extends Projection<Field>>(
  title: string,
  named: NamedField<Field>,
  projected: Projected | string,
  ready: (projected: Projected) => Answer,
): ToolReply =>
  answerFor(title, named, projected, (edited) => {
    const { output, metadata } = ready(edited);
    return { output, metadata: { ...fieldPatch(edited.document, named.field, edited.value), ...metadata } };
  });

/** `change` is left out where nothing changes. */
function answerFor<Field extends CreativeFieldKey, Projected extends Projection<Field>>(
  title: string,
  { field, label }: NamedField<Field>,
  projected: Projected | string,
  change: (projected: Projected) => Answer,
): ToolReply {
  if (typeof projected === "string") return refusal(title, projected, "refused");
  const { document, value, note = "" } = projected;
  const isUnchanged = saysTheSame(document[FIELD_TO_KEY[field]] ?? unplannedValue(field), value);
  const { output, metadata } = isUnchanged ? unchanged(label) : change(projected);
  return givenFields({ title, output: output + note, metadata });
}

export const unchanged = (label: string): Answer => ({
  output: `${label}无变化（空操作），未落盘、未更新版本号。`,
  metadata: { ok: true, applied: false, reason: "no_change" },
});

/** What is new in a value, for the author's review. */
export function fieldPatch(document: ProjectDocument | null, field: CreativeFieldKey, value: unknown) {
  const fieldVersion = (document?.field_metadata?.[field]?.version ?? 0) + 1;
  const data = fieldEditsTo(field, document?.[FIELD_TO_KEY[field]], value);
  return { type: "field_patch", field, action: "edit", data, fieldVersion };
}
