import type { CreativeFieldKey } from "../../project-document/creative-fields";
import type { AppliedPatches, FieldPatchSet } from "../../project-document/field-patches";
import type { ValueEdit } from "../../project-document/value-edits";
import { request } from "../member-kinds";

/** Creative fields. */
export const creativeFieldsMembers = {
  /**
   * Stores `data`, or else the author's `edits`, made in what others have stored meanwhile. A page that does not know what
   * the field holds by now gets it in the answer, with the edits that found no place there.
   */
  syncField:
    request("field:sync").as<
      (
        projectPath: string,
        field: CreativeFieldKey,
        data: unknown,
        edits?: readonly ValueEdit[],
      ) => { stored: unknown; unfit: readonly ValueEdit[] } | undefined
    >(),
  applyAgentFieldPatch:
    request("field:apply-agent-patch").as<(projectPath: string, fieldPatch: FieldPatchSet) => AppliedPatches>(),
  toggleFieldLock: request("field:toggle-lock").as<(projectPath: string, field: CreativeFieldKey) => void>(),
};
