import type { CreativeFieldKey } from "../../project-document/creative-fields";
import type { AppliedPatches, FieldPatchSet } from "../../project-document/field-patches";
import { request } from "../member-kinds";

/** Creative fields. */
export const creativeFieldsMembers = {
  /**
   * `lastKnown`: the field as the page last knew it on the disk. With it, what others have stored since then stays, and the
   * answer holds the joined field.
   */
  syncField:
    request("field:sync").as<
      (
        projectPath: string,
        field: CreativeFieldKey,
        data: unknown,
        lastKnown?: unknown,
      ) => { joined: unknown } | undefined
    >(),
  applyAgentFieldPatch:
    request("field:apply-agent-patch").as<(projectPath: string, fieldPatch: FieldPatchSet) => AppliedPatches>(),
  toggleFieldLock: request("field:toggle-lock").as<(projectPath: string, field: CreativeFieldKey) => void>(),
};
