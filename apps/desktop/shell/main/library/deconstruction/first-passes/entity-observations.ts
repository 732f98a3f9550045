/*
 * Gathers the entities noted in all chapters by their exact name, with counts per chapter and
 * votes per type. The work is done in turns over the chapters, and the result is sorted by name so
 * that the order of discovery does not matter. The small functions below read or add to those
 * counts.
 */
import { compareCodeUnits, type DeconChapterFacts, type DeconEntityType } from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";

/** A name as the chapters have it. */
export interface EntityObservation {
  name: string;
  /** By chapter index, how often it was noted there. */
  chapters: Map<number, number>;
  /** How often it was taken for what. */
  typeVotes: Map<DeconEntityType, number>;
}

const DECON_P1C_COLLECTIVE_REFS: ReadonlySet<string> = new Set([
  "众人",
  "大家",
  "兄弟们",
  "姐妹们",
  "诸人",
  "所有人",
  "两人",
  "三人",
  "几人",
  "众人等",
]);

/** Sorted by name. */
export async function buildDeconEntityObservations(
  factsRows: readonly DeconChapterFacts[],
): Promise<{ observations: EntityObservation[]; droppedCollective: number }> {
  const byName = new Map<string, EntityObservation>();
  let droppedCollective = 0;
  await mapInTurns(factsRows, ({ chapterIndex, facts }) => {
    for (const { name, type } of facts.entities) {
      // Words for a group are compared as whole names: 众人 is dropped, a longer name that contains
      // it is not.
      if (DECON_P1C_COLLECTIVE_REFS.has(name)) {
        droppedCollective += 1;
        continue;
      }
      const observation = byName.get(name) ?? { name, chapters: new Map(), typeVotes: new Map() };
      byName.set(name, observation);
      addTo(observation.chapters, chapterIndex, 1);
      addTo(observation.typeVotes, type, 1);
    }
  });
  const observations = [...byName.values()].sort((a, b) => compareCodeUnits(a.name, b.name));
  return { observations, droppedCollective };
}

/** Undefined without any vote. */
export function majorityDeconObservationType({
  typeVotes,
}: Pick<EntityObservation, "typeVotes">): DeconEntityType | undefined {
  // On a tie the type that sorts first wins, whatever the order of the votes: with two votes each,
  // person comes before place.
  const [first] = [...typeVotes].sort(
    ([a, votesForA], [b, votesForB]) => votesForB - votesForA || compareCodeUnits(a, b),
  );
  return first?.[0];
}

export function totalMentions({ chapters }: Pick<EntityObservation, "chapters">): number {
  let total = 0;
  for (const count of chapters.values()) total += count;
  return total;
}

export function addTo<Key>(counts: Map<Key, number>, key: Key, count: number): void {
  counts.set(key, (counts.get(key) ?? 0) + count);
}
