import type { CreativeFieldKey } from "../../project-document/creative-fields";
import type { AppliedPatches, FieldPatchSet } from "../../project-document/field-patches";
import { request } from "../member-kinds";

/** Creative fields. */
export const creativeFieldsMembers = {
  syncField: request("field:sync").as<(projectPath: string, field: CreativeFieldKey, data: unknown) => void>(),
  applyAgentFieldPatch:
    request("field:apply-agent-patch").as<(projectPath: string, fieldPatch: FieldPatchSet) => AppliedPatches>(),
  toggleFieldLock: request("field:toggle-lock").as<(projectPath: string, field: CreativeFieldKey) => void>(),
};
