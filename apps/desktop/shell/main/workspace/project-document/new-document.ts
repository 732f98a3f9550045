import { randomUUID } from "node:crypto";
import {
  type ProjectDocument,
  type ProjectMeta,
  type ProjectType,
  projectDocumentSchema,
} from "@tessary/shared-contracts";

/** Throws when what is given makes no valid document, such as an empty name. */
export function createEmptyProjectDocument(
  name: string,
  type: ProjectType = "novel",
  extraMeta: Partial<ProjectMeta> = {},
): ProjectDocument {
  const now = new Date().toISOString();
  const meta = { id: randomUUID(), name, type, version: 1, created_at: now, updated_at: now, ...extraMeta };
  return projectDocumentSchema.parse({ meta, storyboard: { shots: [] } });
}

/** The document as its next version. Whoever changes a stored document saves it through this. */
export function nextVersion(document: ProjectDocument, now = new Date().toISOString()): ProjectDocument {
  const { meta } = document;
  return { ...document, meta: { ...meta, version: meta.version + 1, updated_at: now } };
}
