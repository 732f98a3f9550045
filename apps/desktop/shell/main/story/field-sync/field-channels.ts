import { creativeFieldKeySchema, fieldPatchSetSchema, patchFieldSchema, recordOf } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import type { FieldEdits } from "./field-edits";

export interface FieldChannelsNeeds {
  fieldEdits: FieldEdits;
  projectDocuments: Pick<ProjectDocuments, "applyFieldPatchesWithSkipped">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
}

/** How pages write the fields in which a story is planned. */
export function registerFieldSyncIpc({ answer }: DesktopChannels, needs: FieldChannelsNeeds): void {
  const { fieldEdits, projectDocuments, allowedPaths } = needs;

  answer("field:sync", async (...request) => {
    const [projectPath, field, data, edits] = request;
    allowedPaths.assertSafePath(projectPath);
    const key = creativeFieldKeySchema.parse(field);
    // An absent value takes the field away, but it has to be given: a forgotten one must not.
    if (request.length < 3) throw new Error(`There is nothing to write into ${key}`);
    return withProjectLock(projectPath, () => {
      if (edits) return fieldEdits.onAuthorEdits(projectPath, key, edits);
      fieldEdits.onFieldEdited(projectPath, key, data);
    });
  });

  answer("field:toggle-lock", async (projectPath, field) => {
    allowedPaths.assertSafePath(projectPath);
    const key = creativeFieldKeySchema.parse(field);
    await withProjectLock(projectPath, () => fieldEdits.toggleFieldLock(projectPath, key));
  });

  answer("field:apply-agent-patch", async (projectPath, fieldPatch) => {
    allowedPaths.assertSafePath(projectPath);
    const patchSet = fieldPatchSetSchema.parse(withKnownFields(fieldPatch));
    return withProjectLock(projectPath, () => projectDocuments.applyFieldPatchesWithSkipped(projectPath, patchSet));
  });
}

/** An agent may name a field that does not exist. The author has accepted the patches beside it all the same. */
function withKnownFields(patchSet: unknown): unknown {
  const patches = recordOf(patchSet)?.patches;
  if (!Array.isArray(patches)) return patchSet;
  const isKnown = (patch: unknown) => patchFieldSchema.safeParse(recordOf(patch)?.field).success;
  return { ...recordOf(patchSet), patches: patches.filter(isKnown) };
}
