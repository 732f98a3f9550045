import {
  compareCodeUnits,
  createNameFinder,
  type DeconEntity,
  type DeconEntityType,
  groupByKey,
} from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import type { AliasPair } from "./alias-pairs";
import { addTo, type EntityObservation, majorityDeconObservationType, totalMentions } from "./entity-observations";

/** Names that are one entity, directly or by way of others. Groups and their names are in the order of `names`. */
export function mergeDeconAliasGroups(names: readonly string[], pairs: readonly AliasPair[]): string[][] {
  const parents = new Map<string, string>();
  const rootOf = (name: string): string => {
    let root = name;
    for (let parent = parents.get(root); parent !== undefined; parent = parents.get(root)) root = parent;
    for (let at = name; at !== root; ) {
      const next = parents.get(at) ?? root;
      parents.set(at, root);
      at = next;
    }
    return root;
  };
  for (const { a, b } of pairs) {
    const [root, other] = [rootOf(a), rootOf(b)];
    if (root !== other) parents.set(root, other);
  }
  return [...groupByKey(names, rootOf).values()];
}

/** Of the text between two looks at the window. */
const PORTION_LENGTH = 100_000;

export async function findNamesInText(names: Iterable<string>, text: string): Promise<Set<string>> {
  const findNames = createNameFinder(names);
  const portions = Array.from({ length: Math.ceil(text.length / PORTION_LENGTH) }, (_, at) => at * PORTION_LENGTH);
  const found = new Set<string>();
  await mapInTurns(portions, (from) => {
    for (const name of findNames(text, from, Math.min(text.length, from + PORTION_LENGTH))) found.add(name);
  });
  return found;
}

export interface MergedEntity {
  entity: Omit<DeconEntity, "materialRef" | "derivedHash">;
  /** Names that the chapters have and the text has not. */
  droppedAliases: number;
}

/** `namesInText` are those that occur word for word. An entity with none of them was made up by the model. */
export function buildDeconEntity(group: readonly EntityObservation[], namesInText: ReadonlySet<string>): MergedEntity {
  const chapters = new Map<number, number>();
  const typeVotes = new Map<DeconEntityType, number>();
  for (const observation of group) {
    for (const [chapter, count] of observation.chapters) addTo(chapters, chapter, count);
    for (const [type, votes] of observation.typeVotes) addTo(typeVotes, type, votes);
  }
  const canonicalName = canonicalNameOf(group);
  const mergedFrom = group.map(({ name }) => name).filter((name) => name !== canonicalName);
  const aliases = mergedFrom.filter((name) => namesInText.has(name));
  const isMadeUp = aliases.length === 0 && !namesInText.has(canonicalName);
  return {
    entity: {
      canonicalName,
      type: majorityDeconObservationType({ typeVotes }) ?? "concept",
      aliases,
      mentions: [...chapters].sort(([a], [b]) => a - b).map(([chapterIndex, count]) => ({ chapterIndex, count })),
      audit: {
        ...(isMadeUp && { hallucinationFiltered: true }),
        ...(mergedFrom.length > 0 && { mergedFrom }),
        typeVotes: Object.fromEntries(typeVotes),
      },
    },
    droppedAliases: mergedFrom.length - aliases.length,
  };
}

/** The most frequent one, then the longest. */
function canonicalNameOf(group: readonly EntityObservation[]): string {
  const ranked = group
    .map((observation) => ({ name: observation.name, total: totalMentions(observation) }))
    .sort((a, b) => b.total - a.total || b.name.length - a.name.length || compareCodeUnits(a.name, b.name));
  return ranked[0]?.name ?? "";
}
