import { groupByKey } from "../record-rules/keyed-list";
import type { WorldPatch } from "./world-records";

/** The patches of each subject, in the order in which the subjects first appear. Patches without a subject are left out. */
export function patchesBySubject(patches: readonly WorldPatch[]): Map<string, [WorldPatch, ...WorldPatch[]]> {
  return groupByKey(
    patches.filter((patch) => patch.subjectId),
    (patch) => patch.subjectId,
  );
}
