import {
  compareCodeUnits,
  cutText,
  type DeconChapterFacts,
  type DeconEntity,
  type DeconSpan,
  spreadEvenly,
} from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import { capAnchors } from "./canon-domain";
import { buildDeconAliasMap, isMadeUp } from "./named-entities";

const DECON_P2_PORTRAIT_QUOTES_PER_CHARACTER = 6;
const DECON_P2_PORTRAIT_QUOTE_CHARS = 200;

/** What the chapters say of a person. */
export interface CharacterMaterial {
  canonical: string;
  aliases: string[];
  anchors: DeconSpan[];
  mentionChapters: number[];
  /** How often all chapters together name the person. */
  mentionEntries: number;
  relationships: { with: string; kind: string }[];
  /** From different chapters, from the person's first to the last. */
  quotes: string[];
}

/** By name. */
export async function collectCharacterMaterials(
  entities: readonly DeconEntity[],
  factsRows: readonly DeconChapterFacts[],
  derived: string,
): Promise<CharacterMaterial[]> {
  const people = new Map<string, CharacterMaterial>();
  for (const entity of entities) {
    if (entity.type === "person" && !isMadeUp(entity)) people.set(entity.canonicalName, newMaterial(entity));
  }
  const canonicalNames = buildDeconAliasMap(entities);
  const personOf = (name: string) => people.get(canonicalNames.get(name) ?? name);
  await mapInTurns(factsRows, ({ facts }) => {
    for (const { name, span } of facts.entities) personOf(name)?.anchors.push(span);
    for (const { from, to, kind } of facts.relationshipEdges) {
      const [one, other] = [personOf(from), personOf(to)];
      if (!one || !other || one === other) continue;
      one.relationships.push({ with: other.canonical, kind });
      other.relationships.push({ with: one.canonical, kind });
    }
  });
  const materials = await mapInTurns(people.values(), (person): CharacterMaterial => {
    const anchors = capAnchors(person.anchors);
    const firstOfChapters = new Map(person.anchors.toReversed().map((anchor) => [anchor.chapterIndex, anchor]));
    const inOrder = [...firstOfChapters.values()].reverse();
    const quotes = spreadEvenly(inOrder, DECON_P2_PORTRAIT_QUOTES_PER_CHARACTER).map(({ charStart, charEnd }) =>
      excerptOf(derived.slice(charStart, charEnd), person),
    );
    return { ...person, anchors, quotes };
  });
  return materials.sort((a, b) => compareCodeUnits(a.canonical, b.canonical));
}

/**
 * The beginning of a passage. Without blank lines a passage is a whole chapter, whose beginning says nothing of most people in
 * it: of several lines it is the first that names the person, and what follows.
 */
function excerptOf(passage: string, { canonical, aliases }: CharacterMaterial): string {
  const namedAt = [canonical, ...aliases].map((name) => passage.indexOf(name)).filter((at) => at !== -1);
  const lineStart = namedAt.length > 0 ? passage.lastIndexOf("\n", Math.min(...namedAt)) + 1 : 0;
  return cutText(passage.slice(lineStart), DECON_P2_PORTRAIT_QUOTE_CHARS, "……");
}

const newMaterial = ({ canonicalName, aliases, mentions }: DeconEntity): CharacterMaterial => ({
  canonical: canonicalName,
  aliases,
  anchors: [],
  mentionChapters: mentions.map(({ chapterIndex }) => chapterIndex),
  mentionEntries: mentions.reduce((total, { count }) => total + count, 0),
  relationships: [],
  quotes: [],
});
