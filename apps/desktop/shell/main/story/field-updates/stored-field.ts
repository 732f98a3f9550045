import {
  type CreativeFieldKey,
  errorMessage,
  FIELD_TO_KEY,
  type FieldValue,
  type ProjectDocument,
  unplannedValue,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";

export interface PlannedField<Field extends CreativeFieldKey> {
  field: Field;
  /** What the author calls it. */
  label: string;
  /** The same within a sentence, where that differs: " Promise 台账". */
  labelWithin?: string;
}

export type FieldReading<Field extends CreativeFieldKey> =
  | { state: "ok" | "absent"; value: FieldValue<Field>; document: ProjectDocument }
  | { state: "corrupt"; reason: string };

export interface StoredFieldNeeds {
  projectDocuments: Pick<ProjectDocuments, "loadProject" | "readAhead">;
  log: Logger;
}

/** The document when it can be read, and otherwise the reason for the author. Agents never begin a new one. */
export function readPlan(
  { projectDocuments, log }: StoredFieldNeeds,
  projectDir: string,
  { field, label, labelWithin = label }: { field: string; label: string; labelWithin?: string },
): ProjectDocument | string {
  try {
    const document = projectDocuments.loadProject(projectDir);
    return document ?? `项目设定文件无法读取（可能损坏或缺失）；为安全起见拒绝暂存${labelWithin}的增量编辑`;
  } catch (error) {
    const err = errorMessage(error);
    log.warn({ err, projectDir }, `[${field}] loadProject threw`);
    return `项目设定文件加载失败：${err}`;
  }
}

/** A document that was loaded has passed its schema, and with it each field. Read ahead, or the load blocks the window. */
export function readField<Field extends CreativeFieldKey>(
  needs: StoredFieldNeeds,
  projectDir: string,
  planned: PlannedField<Field>,
): FieldReading<Field> {
  const document = readPlan(needs, projectDir, planned);
  if (typeof document === "string") return { state: "corrupt", reason: document };
  const stored: ProjectDocument[(typeof FIELD_TO_KEY)[Field]] = document[FIELD_TO_KEY[planned.field]];
  if (stored === undefined || stored === null)
    return { state: "absent", value: unplannedValue(planned.field), document };
  return { state: "ok", value: stored, document };
}

/** For readers, who hold no lock. */
export async function consultField<Field extends CreativeFieldKey>(
  needs: StoredFieldNeeds,
  projectDir: string,
  planned: PlannedField<Field>,
): Promise<FieldReading<Field>> {
  await needs.projectDocuments.readAhead(projectDir);
  return readField(needs, projectDir, planned);
}
