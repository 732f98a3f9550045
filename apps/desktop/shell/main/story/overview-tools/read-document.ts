import type { ProjectDocument } from "@tessary/shared-contracts";
import { readPlan, type StoredFieldNeeds } from "../field-updates/stored-field";

/** Null when there is none that can be read. `field` names in the log what it was read for. */
export async function readDocument(
  needs: StoredFieldNeeds,
  projectDir: string,
  field: string,
): Promise<ProjectDocument | null> {
  await needs.projectDocuments.readAhead(projectDir);
  const document = readPlan(needs, projectDir, { field, label: field });
  return typeof document === "string" ? null : document;
}
