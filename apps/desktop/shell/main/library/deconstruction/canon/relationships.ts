/*
 * Gathers the relationship edges of all chapters into one entry for each pair of entities. Names
 * are first led back to canonical ones, so that edges under different aliases meet in the same
 * pair, whichever way they point. Direction and kind are settled at the end, from the counts.
 */
import { compareCodeUnits, type DeconSpan } from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import { type BuildDomain, type CanonDraft, countIn } from "./canon-domain";
import { buildDeconAliasMap, isMadeUp } from "./named-entities";

interface Pair {
  /** In the order of their code units. */
  names: readonly [string, string];
  spans: DeconSpan[];
  chapters: Set<number>;
  kinds: Map<string, number>;
  /** How many edges lead from the first name to the second. */
  forward: number;
}

/** Who is what to whom, counted from all chapters. */
export const assembleRelationshipDomain: BuildDomain = async ({ audit }, { entities, facts }) => {
  const canonicalNames = buildDeconAliasMap(entities);
  const madeUpNames = new Set(
    entities.filter(isMadeUp).flatMap(({ canonicalName, aliases }) => [canonicalName, ...aliases]),
  );
  const pairs = new Map<string, Pair>();
  await mapInTurns(facts, ({ chapterIndex, facts: { relationshipEdges } }) => {
    for (const edge of relationshipEdges) {
      // Has to come before the lookup: made-up names are missing from the alias map and would be
      // counted as ghosts.
      if (madeUpNames.has(edge.from) || madeUpNames.has(edge.to)) continue;
      const [from, to] = [canonicalNames.get(edge.from), canonicalNames.get(edge.to)];
      if (from === undefined || to === undefined) {
        countIn(audit, "ghostPairEdgesDropped");
        continue;
      }
      // Two aliases of one entity make no relationship.
      if (from === to) continue;
      const names = from < to ? ([from, to] as const) : ([to, from] as const);
      const key = names.join("\n");
      const pair: Pair = pairs.get(key) ?? { names, spans: [], chapters: new Set(), kinds: new Map(), forward: 0 };
      pairs.set(key, pair);
      pair.spans.push(edge.span);
      pair.chapters.add(chapterIndex);
      pair.kinds.set(edge.kind, (pair.kinds.get(edge.kind) ?? 0) + 1);
      if (from === names[0]) pair.forward += 1;
    }
  });
  return [...pairs.values()]
    .sort((a, b) => compareCodeUnits(a.names[0], b.names[0]) || compareCodeUnits(a.names[1], b.names[1]))
    .map(entryOf);
};

function entryOf({ names, spans, chapters, kinds, forward }: Pair): CanonDraft {
  const edgeCount = spans.length;
  // The majority of edges decides, and a tie goes to the sorted order: 1 of 2 forward keeps it, 1
  // of 3 turns it round.
  const [from, to] = forward * 2 >= edgeCount ? names : names.toReversed();
  const byName = [...kinds].sort(([a], [b]) => compareCodeUnits(a, b));
  // The sort is stable, so among kinds of equal count the first by code units wins, whatever order
  // the edges came in.
  const [kind] = byName.toSorted(([, a], [, b]) => b - a)[0] ?? [];
  const evidence = {
    edgeCount,
    chapters: [...chapters].sort((a, b) => a - b),
    kinds: byName.map(([name]) => name),
  };
  return {
    name: names.join(" × "),
    payload: { evidence: "exact", pair: { from, to, kind, evidence } },
    anchors: spans,
  };
}
