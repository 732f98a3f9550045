/*
 * Cuts the world state and the knowledge of the characters down to what a prompt for one chapter
 * can hold. Each member of a group becomes an entry with its text and a mark whether it speaks of
 * somebody else in the cast; `mostTelling` chooses among these with the signs of the plan, and the
 * rest is only counted. Names are added from the cards, and references are rewritten from ids to
 * names. `statesForWriter` takes the result of `castStates` one step further, to plain names and a
 * warning about outdated chapters.
 */
import {
  type CognitionSnapshot,
  cardNames,
  createSubjectRef,
  formatIdList,
  givenFields,
  isRecord,
  type JsonValue,
  parseSubjectRef,
  type ReducedState,
  type WorldStateSnapshot,
  worldSubjectSlug,
} from "@tessary/shared-contracts";
import { type Entry, mostTelling, signsOf } from "./most-telling";

const LEFT_OUT = "未列出的项数";

/** A snapshot as agents read it: with names, and of each person only what this chapter may touch. */
export interface CastStates {
  at?: number;
  /**
   * Filled in by `statesForWriter`, and absent when no chapter is outdated.
   */
  留意?: string;
  subjects: { subjectId: string; name?: string; state: ReducedState }[];
}

/** `plan`: what is planned for the chapter, in words. References keep the form of the ledger, for those who write to it. */
export function castStates({ at, subjects }: WorldStateSnapshot, cards: unknown, plan: string): CastStates {
  const names = cardNames(cards);
  const planSigns = signsOf(plan);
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
        state: mapReferences(
          shortState(state, planSigns, (text) => isAboutCast(text, subjectId)),
          (id) => createSubjectRef(names.get(id) ?? worldSubjectSlug(id)),
        ),
      }),
    ),
  });
}

function mapReferences(state: ReducedState, write: (id: string) => string): ReducedState {
  // The replacer reaches values at any depth but leaves object keys alone. The round trip through
  // JSON also yields a copy, so the snapshot is not changed.
  const text = JSON.stringify(state, (_key, part: unknown) => {
    const id = typeof part === "string" ? parseSubjectRef(part) : null;
    return id === null ? part : write(id);
  });
  return JSON.parse(text);
}

/** For those who write the chapter: without what only counting needs, and with a warning where the ledger is behind. */
export function statesForWriter({ subjects, ...states }: CastStates, outdatedChapters: readonly string[]): CastStates {
  return givenFields({
    ...states,
    留意: outdatedNote(outdatedChapters),
    subjects: subjects.map(({ state: { presence_scene, ...state }, ...subject }) => ({
      ...subject,
      state: mapReferences(state, (name) => name),
    })),
  });
}

const LISTED_CHAPTERS = 5;

function outdatedNote(chapters: readonly string[]): string | undefined {
  if (chapters.length === 0) return undefined;
  return `${formatIdList(chapters, LISTED_CHAPTERS, "章")}改写过，这里记的还是旧文；和新文不一样的，以新文为准。`;
}

/** The same choice for what each character knows. */
export function castCognition({ characters }: CognitionSnapshot, cards: unknown, plan: string) {
  const names = cardNames(cards);
  const planSigns = signsOf(plan);
  const isAboutCast = createCastFinder(
    characters.map(({ characterSubjectId }) => characterSubjectId),
    names,
  );
  return {
    characters: characters.map(({ characterSubjectId, facts }) => {
      const entries = facts.map((fact) => {
        const text = `${fact.path} ${JSON.stringify(fact.value)}`;
        // "/knows/f1" splits into "", "knows" and "f1", so the group is the second part. A path
        // without a slash belongs to the group "".
        const [, group = ""] = fact.path.split("/");
        return { fact, group, text, isAboutCast: isAboutCast(text, characterSubjectId) };
      });
      const told = mostTelling(entries, planSigns);
      const leftOut = facts.length - told.size;
      // `told` holds the entry objects themselves, so filtering `entries` keeps the facts in their
      // old order. The count appears only when something was left out.
      return {
        ...givenFields({ characterSubjectId, name: names.get(characterSubjectId) }),
        facts: entries.filter((entry) => told.has(entry)).map(({ fact }) => fact),
        ...(leftOut > 0 && { [LEFT_OUT]: leftOut }),
      };
    }),
  };
}

/** Whether a text names another person of the cast. */
function createCastFinder(subjectIds: readonly string[], names: ReadonlyMap<string, string>) {
  const signs = subjectIds.map((id) => ({ id, texts: [id, names.get(id)].filter((text) => text !== undefined) }));
  // A person's own name is no sign, or else every fact about them would count. The match is by
  // substring, so a name inside a longer word counts as well.
  return (text: string, ownId: string) =>
    signs.some(({ id, texts }) => id !== ownId && texts.some((sign) => text.includes(sign)));
}

interface StateEntry extends Entry {
  key: string;
  value: JsonValue;
}

/** Groups such as what somebody knows grow with the book; single values do not. */
function shortState(
  state: ReducedState,
  planSigns: ReadonlySet<string>,
  isAboutCast: (text: string) => boolean,
): ReducedState {
  // Arrays are groups too, with their indexes as keys. Single values such as `hp: 3` make no
  // entry, so they use up no room and are not counted.
  const entries = Object.entries(state).flatMap(([group, members]) =>
    typeof members === "object" && members !== null
      ? Object.entries(members).map(([key, value]): StateEntry => {
          const text = `${key} ${JSON.stringify(value)}`;
          return { group, key, value, text, isAboutCast: isAboutCast(text) };
        })
      : [],
  );
  // All groups compete in one call, so the limit holds for the person as a whole and not for each
  // group.
  const told = mostTelling(entries, planSigns);
  if (told.size === entries.length) return state;
  // Rebuilds the state group by group in its old order. A group of which nothing was chosen stays
  // as an empty one, arrays close their gaps, and single values pass through as they are.
  const shortened = Object.entries(state).map(([group, members]) => {
    const kept = entries.filter((entry) => entry.group === group && told.has(entry));
    if (Array.isArray(members)) return [group, kept.map(({ value }) => value)];
    return [group, isRecord(members) ? Object.fromEntries(kept.map(({ key, value }) => [key, value])) : members];
  });
  return { ...Object.fromEntries(shortened), [LEFT_OUT]: entries.length - told.size };
}
