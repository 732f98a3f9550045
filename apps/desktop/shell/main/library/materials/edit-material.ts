/*
 * Changes the provenance or the name of a material on behalf of the author. Both methods check the
 * untyped input, look up the row and hand their write to one shared step, which catches a failed
 * write, sends the event and answers with the row as it then stands. Where a check refuses,
 * nothing is written and no event is sent.
 */
import {
  errorMessage,
  isRecord,
  MATERIAL_DESCRIPTION_MAX_CHARS,
  MATERIAL_NAME_MAX_CHARS,
  type Material,
  type MaterialChangedEvent,
  type MaterialProvenancePatch,
  type MaterialUpdateReply,
  materialProvenanceSchema,
  materialTierSchema,
  refuse,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { coerceMaterialIdInput } from "./channel-lane";
import type { Materials } from "./materials";

export interface EditMaterialNeeds {
  materials: Pick<Materials, "materialIndexer" | "sendMaterialChanged">;
  log: Logger;
}

/**
 * Null or blank text clears one of these. `medium` and `tier` cannot be cleared by a patch: null
 * is refused for them.
 */
const CLEARABLE_FIELDS = ["author", "lang", "originDate", "description"] as const;

/** What the author says of a material. A later registration of its source leaves it as it is. */
export function createMaterialEdits({ materials, log }: EditMaterialNeeds) {
  const { materialIndexer, sendMaterialChanged } = materials;

  // `write` has to throw to report a failure, as its result is not looked at. The event goes out
  // before the row is read back, so listeners are told of the write even if the row has vanished
  // by then and the reply is a refusal.
  const change = (
    { materialId, scope, projectId }: Material,
    reason: MaterialChangedEvent["reason"],
    warning: string,
    write: () => void,
  ): MaterialUpdateReply => {
    try {
      write();
    } catch (error) {
      log.warn({ err: errorMessage(error), materialId }, warning);
      return refuse("operation-failed", errorMessage(error));
    }
    sendMaterialChanged({ scope, projectId, materialId, reason });
    const material = materialIndexer.getMaterialRow(materialId);
    return material ? { ok: true, material } : refuse("operation-failed", "回读登记行失败（并发删除？）");
  };

  return {
    updateProvenance(input: unknown): MaterialUpdateReply {
      const materialId = coerceMaterialIdInput(input);
      const given = isRecord(input) ? input.patch : undefined;
      if (!materialId || !isRecord(given)) return refuse("invalid-input", "需要 materialId 与 patch 对象");
      const checked = checkPatch(given);
      if (!checked.ok) return checked;
      const material = materialIndexer.getMaterialRow(materialId);
      if (!material) return refuse("not-found");
      // The patch is laid over the stored values, so fields that it leaves out stay as they are.
      // The merged whole is checked, and `data`, not the raw merge, is what gets written.
      const { data, error } = materialProvenanceSchema.safeParse({ ...material.provenance, ...checked.patch });
      if (error) return refuse("invalid-patch", error.issues.map(({ message }) => message).join("; "));
      return change(material, "provenance-updated", "materials:update-provenance UPDATE failed", () =>
        materialIndexer.updateProvenance(materialId, data),
      );
    },

    updateName(input: unknown): MaterialUpdateReply {
      const materialId = coerceMaterialIdInput(input);
      const given = isRecord(input) ? input.name : undefined;
      if (!materialId || typeof given !== "string") return refuse("invalid-input", "需要 materialId 与 name 字符串");
      const name = given.trim();
      if (name === "") return refuse("invalid-input", "标题不能为空");
      // Counted after trimming and in UTF-16 units, so a character outside the basic plane counts
      // as two.
      if (name.length > MATERIAL_NAME_MAX_CHARS) {
        return refuse("invalid-input", `标题长度超上限（>${MATERIAL_NAME_MAX_CHARS} 字）`);
      }
      const material = materialIndexer.getMaterialRow(materialId);
      if (!material) return refuse("not-found");
      return change(material, "name-updated", "materials:update-name UPDATE failed", () =>
        materialIndexer.updateName(materialId, name),
      );
    },
  };
}

/**
 * The refusal has the shape of a reply, which lets `updateProvenance` return it unchanged.
 */
type CheckedPatch =
  | { ok: true; patch: MaterialProvenancePatch }
  | { ok: false; error: "invalid-patch" | "invalid-input"; message?: string };

/**
 * Copies known fields one by one, so that other keys of the input never reach the row. An empty
 * patch passes, and still leads to a write and an event.
 */
function checkPatch(given: Record<string, unknown>): CheckedPatch {
  const patch: MaterialProvenancePatch = {};
  const { medium, tier } = given;
  if (medium !== undefined) {
    if (typeof medium !== "string" || medium.trim() === "") return refuse("invalid-patch", "medium 须为非空字符串");
    patch.medium = medium.trim();
  }
  if (tier !== undefined) {
    const { data } = materialTierSchema.safeParse(tier);
    if (!data) return refuse("invalid-patch", "tier 须为 original|community|criticism|unspecified");
    patch.tier = data;
  }
  for (const field of CLEARABLE_FIELDS) {
    const value = given[field];
    // Undefined means that the field is left alone, whereas null goes on to clear it.
    if (value === undefined) continue;
    if (value !== null && typeof value !== "string") return refuse("invalid-patch", `${field} 须为字符串或 null`);
    // " Lu Xun " becomes "Lu Xun"; null, "" and "  " all become null.
    patch[field] = value?.trim() || null;
  }
  // Measures the trimmed description; one that is missing or cleared counts as 0.
  return (patch.description?.length ?? 0) > MATERIAL_DESCRIPTION_MAX_CHARS
    ? refuse("invalid-input", `简介长度超上限（>${MATERIAL_DESCRIPTION_MAX_CHARS} 字）`)
    : { ok: true, patch };
}
