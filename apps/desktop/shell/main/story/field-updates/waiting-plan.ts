import { readProposals } from "@tessary/desktop-agent";
import {
  creativeFieldKeySchema,
  FIELD_TO_KEY,
  type FieldPatchEntry,
  type ProjectDocument,
  patchField,
  projectDocumentSchema,
} from "@tessary/shared-contracts";
import { checkChanges } from "../../workspace/project-document/check-changes";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";

/**
 * For whoever proposes more: the plan reads as if the author had accepted what waits in the conversation. What is written
 * at once builds on the stored plan alone.
 */
export function withWaitingPlan<Needs extends { projectDocuments: Pick<ProjectDocuments, "loadProject"> }>(
  needs: Needs,
  sessionId: string,
): Needs {
  if (sessionId === "") return needs;
  const { projectDocuments } = needs;
  const loadProject = (projectDir: string): ProjectDocument | null => {
    const document = projectDocuments.loadProject(projectDir);
    if (!document) return null;
    const { waiting } = readProposals(projectDir, sessionId);
    return waiting.reduce(
      (plan, proposal) => (proposal.kind === "plan" ? accepted(plan, proposal.patch) : plan),
      document,
    );
  };
  return { ...needs, projectDocuments: { ...projectDocuments, loadProject } };
}

/** A proposal that no longer fits is left out, as it would be refused. */
function accepted(plan: ProjectDocument, patch: FieldPatchEntry): ProjectDocument {
  const field = creativeFieldKeySchema.safeParse(patch.field).data;
  if (!field || patch.action !== "edit") return plan;
  const key = FIELD_TO_KEY[field];
  const { value, unfit } = patchField(field, plan[key], patch);
  const { success, data } = checkChanges<ProjectDocument[typeof key]>(
    projectDocumentSchema.shape[key],
    value,
    plan[key],
  );
  return success && unfit.length === 0 ? { ...plan, [key]: data } : plan;
}
