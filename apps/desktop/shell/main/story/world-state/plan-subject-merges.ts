import { groupByKey, type WorldSubject, worldSubjectId, worldSubjectMatchKey } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { CardFinder } from "./tie-to-cards";

export type CountedSubject = WorldSubject & { patchCount: number };

/** Subjects that are one, and the one that remains of them. */
export interface SubjectMerge {
  members: readonly CountedSubject[];
  /** The member whose row is kept. */
  survivor: CountedSubject;
  /** What the row holds from now on. Without a card it keeps its type. */
  result: Omit<WorldSubject, "type"> & Partial<Pick<WorldSubject, "type">>;
}

/**
 * Leaves out subjects that are alone and canonical already, and those of which it cannot be told who they are. With
 * `findCard`, whoever goes by a name or alias of one card is that one.
 */
export function planSubjectMerges(
  projectId: string,
  subjects: readonly CountedSubject[],
  log: Pick<Logger, "warn">,
  findCard: CardFinder = () => undefined,
): SubjectMerge[] {
  const claimed = new Set<string>();
  const cardOf = (subject: CountedSubject) => subject.sourceCardId ?? findCard(subject)?.id;
  return groupsOfOne(subjects, cardOf).flatMap((members) => {
    const ids = members.map(({ id }) => id);
    const cards = [...new Set(members.flatMap((member) => cardOf(member) ?? []))];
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
    if (members.every(({ id, sourceCardId }) => id === canonicalId && sourceCardId === cards[0])) return [];

    const keeper = members.find(({ id }) => id === canonicalId);
    const result = {
      id: canonicalId,
      name: keeper?.name ?? members.find(({ name }) => name !== undefined)?.name,
      sourceCardId: cards[0],
      type: members.map((member) => findCard(member)?.type).find(Boolean),
      firstSeenStoryTime: Math.min(...members.map(({ firstSeenStoryTime }) => firstSeenStoryTime)),
    };
    return [{ members, survivor: keeper ?? preferred, result }];
  });
}

/** Subjects with the same type and name, and beside them all others of the same card. */
function groupsOfOne(
  subjects: readonly CountedSubject[],
  cardOf: (subject: CountedSubject) => string | undefined,
): CountedSubject[][] {
  const namesakes = [...groupByKey(subjects, ({ type, id }) => worldSubjectMatchKey(type, id)).values()];
  const byCard = groupByKey(namesakes, (members) => {
    const [card, another] = new Set(members.flatMap((member) => cardOf(member) ?? []));
    return card === undefined || another !== undefined ? members : card;
  });
  return [...byCard.values()].map((groups) => groups.flat());
}

function preferredOf(a: CountedSubject, b: CountedSubject): CountedSubject {
  if (a.patchCount !== b.patchCount) return a.patchCount > b.patchCount ? a : b;
  return a.id < b.id ? a : b;
}
