import { groupByKey, type WorldSubject, worldSubjectId, worldSubjectMatchKey } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";

export type CountedSubject = WorldSubject & { patchCount: number };

/** Subjects that are one, and the one that remains of them. */
export interface SubjectMerge {
  members: readonly CountedSubject[];
  /** The member whose row is kept. */
  survivor: CountedSubject;
  /** What the row holds from now on. */
  result: Omit<WorldSubject, "type">;
}

/** Leaves out subjects that are alone and canonical already, and those of which it cannot be told who they are. */
export function planSubjectMerges(
  projectId: string,
  subjects: readonly CountedSubject[],
  log: Pick<Logger, "warn">,
): SubjectMerge[] {
  const claimed = new Set<string>();
  return [...groupByKey(subjects, ({ type, id }) => worldSubjectMatchKey(type, id)).values()].flatMap((members) => {
    const ids = members.map(({ id }) => id);
    const cards = [...new Set(members.flatMap(({ sourceCardId }) => sourceCardId ?? []))];
    if (cards.length > 1) {
      log.warn(
        { projectId, ids, cards },
        "world subject id migration: group with multiple distinct card anchors skipped (ambiguous identity)",
      );
      return [];
    }
    const preferred = members.reduce(preferredOf);
    const canonicalId = cards[0] ?? worldSubjectId(preferred.type, preferred.id);
    if (claimed.has(canonicalId)) {
      log.warn(
        { projectId, canonicalId, ids },
        "world subject id migration: canonical id collides across groups (skipped, defensive)",
      );
      return [];
    }
    claimed.add(canonicalId);
    if (ids.every((id) => id === canonicalId)) return [];

    const keeper = members.find(({ id }) => id === canonicalId);
    const result = {
      id: canonicalId,
      name: keeper?.name ?? members.find(({ name }) => name !== undefined)?.name,
      sourceCardId: cards[0],
      firstSeenStoryTime: Math.min(...members.map(({ firstSeenStoryTime }) => firstSeenStoryTime)),
    };
    return [{ members, survivor: keeper ?? preferred, result }];
  });
}

function preferredOf(a: CountedSubject, b: CountedSubject): CountedSubject {
  if (a.patchCount !== b.patchCount) return a.patchCount > b.patchCount ? a : b;
  return a.id < b.id ? a : b;
}
