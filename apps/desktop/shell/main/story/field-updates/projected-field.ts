import { type CreativeFieldKey, errorMessage, type ProjectDocument } from "@tessary/shared-contracts";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import type { FieldEdits } from "../field-sync/field-edits";
import type { FieldValue, StoredFieldNeeds } from "./stored-field";

export interface ProjectedFieldNeeds extends StoredFieldNeeds {
  fieldEdits: Pick<FieldEdits, "onFieldEdited">;
}

/** What a field would hold after an agent's edits. */
export interface Projection<Field extends CreativeFieldKey> {
  value: FieldValue<Field>;
  /** The document before the edits. */
  document: ProjectDocument;
}

export interface Answer {
  output: string;
  metadata?: Record<string, unknown>;
}

export interface FieldUpdate<Field extends CreativeFieldKey, Projected extends Projection<Field>> {
  toolId: string;
  field: Field;
  /** Why the field changed, for its history. */
  editReason: string;
  /** Reads the stored field and applies the edits to it. A text is the refusal that the model reads. */
  project(projectDir: string): Projected | string;
  /** The answer for edits that need no write. */
  unchanged?(projected: Projected): Answer | undefined;
  applied(projected: Projected): Answer;
  ready(projected: Projected): Answer;
  failed(reason: string): string;
  /** With it a refused write is not lost: the author gets the value for review, under this text. */
  leftToAuthor?(reason: string): string;
}

/** Writes an agent's edits of one field at once, under the project's lock, or proposes the new value to the author. */
export async function writeOrPropose<Field extends CreativeFieldKey, Projected extends Projection<Field>>(
  { projectDocuments, fieldEdits, log }: ProjectedFieldNeeds,
  update: FieldUpdate<Field, Projected>,
  { projectDir, autoApply }: { projectDir: string; autoApply: boolean },
): Promise<ToolReply> {
  const { toolId: title, field, editReason: reason } = update;
  if (!autoApply) {
    await projectDocuments.readAhead(projectDir);
    const projected = update.project(projectDir);
    return typeof projected === "string"
      ? { title, output: projected }
      : { title, ...proposal(field, projected, update.ready(projected)) };
  }

  let projected: Projected | string | undefined;
  try {
    return await withProjectLock(projectDir, () => {
      projected = update.project(projectDir);
      if (typeof projected === "string") return { title, output: projected };
      const unchanged = update.unchanged?.(projected);
      if (unchanged) return { title, ...unchanged };
      fieldEdits.onFieldEdited(projectDir, field, projected.value, { source: "agent", reason });
      return { title, ...update.applied(projected) };
    });
  } catch (error) {
    const err = errorMessage(error);
    log.warn({ err, projectDir }, `[${field}] autoApply landing failed`);
    if (!update.leftToAuthor || !projected || typeof projected === "string")
      return { title, output: update.failed(err) };
    return { title, ...proposal(field, projected, { output: update.leftToAuthor(err) }) };
  }
}

function proposal<Field extends CreativeFieldKey>(
  field: Field,
  { value, document }: Projection<Field>,
  { output, metadata }: Answer,
): Answer {
  return { output, metadata: { ...fieldPatch(document, field, value), ...metadata } };
}

/** A new value for the author's review. Its version lets the page refuse a proposal that the field has overtaken. */
export function fieldPatch(document: ProjectDocument | null, field: CreativeFieldKey, data: unknown) {
  const fieldVersion = (document?.field_metadata?.[field]?.version ?? 0) + 1;
  return { type: "field_patch", field, action: "set", data, fieldVersion };
}
