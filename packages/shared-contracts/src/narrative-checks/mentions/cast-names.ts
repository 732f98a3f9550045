import type { CastDeclaration } from "./cast-declaration";

/** What the ledger has to know of a card. */
export interface CardIndexEntry {
  entryId: string;
  name: string;
  aliases?: readonly string[];
}

export interface UnresolvedName {
  name: string;
  declaredAs: "present" | "mentioned";
  /** Whom the writer attributed the name to, though that is no card either. */
  belongsTo?: string;
}

export interface AliasSuggestion {
  name: string;
  entryId: string;
}

export interface ResolvedCast {
  /** The cards declared present and those declared mentioned. One may be in both. */
  present: Set<string>;
  mentioned: Set<string>;
  unresolved: UnresolvedName[];
  aliasSuggestions: AliasSuggestion[];
}

/** Finds the cards behind the names of a declaration. Where two cards share a name, the first one has it. */
export function resolveCastNames(
  declaration: CastDeclaration | undefined,
  cardIndex: readonly CardIndexEntry[],
): ResolvedCast {
  const cast: ResolvedCast = { present: new Set(), mentioned: new Set(), unresolved: [], aliasSuggestions: [] };
  if (!declaration) return cast;

  const byName = firstCardBy(cardIndex, ({ name }) => [name]);
  const byAlias = firstCardBy(cardIndex, ({ aliases = [] }) => aliases);
  const byReference = firstCardBy(cardIndex, ({ entryId, name }) => [entryId, name]);
  const resolve = (name: string, declaredAs: "present" | "mentioned", belongsTo?: string) => {
    const named = byName.get(name) ?? byAlias.get(name);
    const entryId = named ?? (belongsTo && byReference.get(belongsTo));
    if (!entryId) cast.unresolved.push(belongsTo ? { name, declaredAs, belongsTo } : { name, declaredAs });
    else cast[declaredAs].add(entryId);
    if (entryId && !named) cast.aliasSuggestions.push({ name, entryId });
  };
  for (const { name, card } of declaration.present) resolve(name, "present", card);
  for (const { name, belongsTo } of declaration.mentioned) resolve(name, "mentioned", belongsTo);
  return cast;
}

/** The entry id of the first card that goes by each text. */
export function firstCardBy(
  cardIndex: readonly CardIndexEntry[],
  textsOf: (card: CardIndexEntry) => readonly string[],
): Map<string, string> {
  const owners = new Map<string, string>();
  for (const card of cardIndex) {
    for (const text of textsOf(card)) if (!owners.has(text)) owners.set(text, card.entryId);
  }
  return owners;
}
