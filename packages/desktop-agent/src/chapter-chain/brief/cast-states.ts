import {
  type CognitionSnapshot,
  cardNames,
  givenFields,
  isRecord,
  type JsonValue,
  type ReducedState,
  type WorldStateSnapshot,
} from "@tessary/shared-contracts";

/** Of what a person has gathered over hundreds of chapters, so much is told. */
const ENTRIES_A_PERSON = 20;

const LEFT_OUT = "未列出的项数";

/** A snapshot as agents read it: with names, and of each person only what this chapter may touch. */
export interface CastStates {
  at?: number;
  subjects: { subjectId: string; name?: string; state: ReducedState }[];
}

export function castStates({ at, subjects }: WorldStateSnapshot, cards: unknown): CastStates {
  const names = cardNames(cards);
  const isAboutCast = createCastFinder(
    subjects.map(({ subjectId }) => subjectId),
    names,
  );
  return givenFields({
    at,
    subjects: subjects.map(({ subjectId, state }) =>
      givenFields({
        subjectId,
        name: names.get(subjectId),
        state: shortState(state, (text) => isAboutCast(text, subjectId)),
      }),
    ),
  });
}

/** The same choice for what each character knows. */
export function castCognition({ characters }: CognitionSnapshot, cards: unknown) {
  const names = cardNames(cards);
  const isAboutCast = createCastFinder(
    characters.map(({ characterSubjectId }) => characterSubjectId),
    names,
  );
  return {
    characters: characters.map(({ characterSubjectId, facts }) => {
      const told = mostTelling(facts, (fact) => isAboutCast(JSON.stringify(fact), characterSubjectId));
      const leftOut = facts.length - told.size;
      return {
        ...givenFields({ characterSubjectId, name: names.get(characterSubjectId) }),
        facts: facts.filter((fact) => told.has(fact)),
        ...(leftOut > 0 && { [LEFT_OUT]: leftOut }),
      };
    }),
  };
}

/** Whether a text names another person of the cast. */
function createCastFinder(subjectIds: readonly string[], names: ReadonlyMap<string, string>) {
  const signs = subjectIds.map((id) => ({ id, texts: [id, names.get(id)].filter((text) => text !== undefined) }));
  return (text: string, ownId: string) =>
    signs.some(({ id, texts }) => id !== ownId && texts.some((sign) => text.includes(sign)));
}

interface Entry {
  group: string;
  key: string;
  value: JsonValue;
}

/** Groups such as what somebody knows grow with the book; single values do not. */
function shortState(state: ReducedState, isAboutCast: (text: string) => boolean): ReducedState {
  const entries = Object.entries(state).flatMap(([group, members]) =>
    typeof members === "object" && members !== null
      ? Object.entries(members).map(([key, value]): Entry => ({ group, key, value }))
      : [],
  );
  if (entries.length <= ENTRIES_A_PERSON) return state;
  const told = mostTelling(entries, ({ key, value }) => isAboutCast(`${key} ${JSON.stringify(value)}`));
  const shortened = Object.entries(state).map(([group, members]) => {
    const kept = entries.filter((entry) => entry.group === group && told.has(entry));
    if (Array.isArray(members)) return [group, kept.map(({ value }) => value)];
    return [group, isRecord(members) ? Object.fromEntries(kept.map(({ key, value }) => [key, value])) : members];
  });
  return { ...Object.fromEntries(shortened), [LEFT_OUT]: entries.length - told.size };
}

/** Those about others of the cast first, then the newest: what is written last stands last in its group. */
function mostTelling<Item>(items: readonly Item[], isAboutCast: (item: Item) => boolean): Set<Item> {
  const newestFirst = items.toReversed();
  const about = newestFirst.filter(isAboutCast);
  return new Set([...new Set([...about, ...newestFirst])].slice(0, ENTRIES_A_PERSON));
}
