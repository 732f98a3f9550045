import {
  givenFields,
  type WorldPatchInput,
  type WorldSubject,
  worldSubjectId,
  worldSubjectMatchKey,
  worldSubjectSlugKey,
} from "@tessary/shared-contracts";
import { rewriteSubjectRefsInValue } from "./subject-references";

/** The type of a subject of which nothing but the name is known yet. Every other type is concrete. */
export const PLACEHOLDER_TYPE = "entity";

/** Without a story time of its own, a new subject is first seen at that of its slice. */
export type SubjectRegistration = Omit<WorldSubject, "firstSeenStoryTime"> & { firstSeenStoryTime?: number };

export interface ResolvedSubjects {
  subjects: SubjectRegistration[];
  patches: WorldPatchInput[];
  /** The ids that were replaced. */
  remaps: { from: string; to: string }[];
  /** How many of the incoming subjects were stored already. */
  reusedCount: number;
}

/**
 * Finds out which stored subjects the incoming ones are, so that a character written as "Lin Feng" in one chapter and
 * "lin_feng" in the next stays one. `stored` comes in the order of the ids.
 */
export function resolveSubjectIdentity(
  stored: readonly WorldSubject[],
  incoming: readonly SubjectRegistration[],
  patches: readonly WorldPatchInput[],
): ResolvedSubjects {
  const storedIds = new Set(stored.map(({ id }) => id));
  const namesakes = createNamesakes(stored);
  const finalIds = new Map<string, string>();
  const subjects = new Map<string, SubjectRegistration>();
  const remaps: ResolvedSubjects["remaps"] = [];
  let reusedCount = 0;

  const register = (subject: SubjectRegistration, id: string) => {
    if (id !== subject.id) remaps.push({ from: subject.id, to: id });
    if (!finalIds.has(subject.id)) finalIds.set(subject.id, id);
    if (storedIds.has(id)) reusedCount++;
    namesakes.add({ id, type: subject.type });
    const first = subjects.get(id) ?? { ...subject, id };
    const name = first.name || subject.name;
    const sourceCardId = first.sourceCardId || subject.sourceCardId;
    subjects.set(id, givenFields({ ...first, name, sourceCardId }));
  };

  const findConcrete = createConcreteFinder(stored, storedIds);
  for (const subject of incoming.filter(isConcrete)) {
    // A concrete subject takes over the placeholder of its name.
    const id = findConcrete(subject) ?? namesakes.placeholderOf(subject.id) ?? worldSubjectId(subject.type, subject.id);
    register(subject, id);
  }
  for (const subject of incoming.filter((candidate) => !isConcrete(candidate))) {
    register(subject, namesakes.find(subject.id) ?? worldSubjectId(PLACEHOLDER_TYPE, subject.id));
  }

  const resolve = (id: string) => finalIds.get(id) ?? (storedIds.has(id) ? id : (namesakes.find(id) ?? id));
  return {
    subjects: [...subjects.values()],
    patches: patches.map((patch) => {
      const subjectId = resolve(patch.subjectId);
      const value = patch.value === undefined ? undefined : rewriteSubjectRefsInValue(patch.value, resolve);
      const isUnchanged = subjectId === patch.subjectId && value === patch.value;
      return isUnchanged ? patch : givenFields({ ...patch, subjectId, value });
    }),
    remaps,
    reusedCount,
  };
}

function isConcrete({ type }: Pick<WorldSubject, "type">): boolean {
  return type !== PLACEHOLDER_TYPE;
}

/** Answers the final id of a subject with a card, and of one that is stored under its own type. */
function createConcreteFinder(stored: readonly WorldSubject[], storedIds: ReadonlySet<string>) {
  const byCard = new Map<string, string>();
  const byMatchKey = new Map<string, WorldSubject>();
  for (const subject of stored) {
    const { id, type, sourceCardId } = subject;
    if (sourceCardId && !byCard.has(sourceCardId)) byCard.set(sourceCardId, id);
    const matchKey = worldSubjectMatchKey(type, id);
    const holder = byMatchKey.get(matchKey);
    if (!holder || (sourceCardId && !holder.sourceCardId)) byMatchKey.set(matchKey, subject);
  }
  return ({ id, type, sourceCardId }: SubjectRegistration): string | undefined => {
    if (sourceCardId) return byCard.get(sourceCardId) ?? sourceCardId;
    const canonical = worldSubjectId(type, id);
    return storedIds.has(canonical) ? canonical : byMatchKey.get(worldSubjectMatchKey(type, id))?.id;
  };
}

/** The subjects that a name without a type can mean. */
function createNamesakes(stored: readonly WorldSubject[]) {
  const concrete = new Map<string, Set<string>>();
  const placeholders = new Map<string, string>();

  const placeholderOf = (name: string) => {
    const key = worldSubjectSlugKey(name);
    return concrete.has(key) ? undefined : placeholders.get(key);
  };
  const namesakes = {
    add({ id, type }: Pick<WorldSubject, "id" | "type">) {
      const key = worldSubjectSlugKey(id);
      if (isConcrete({ type })) concrete.set(key, (concrete.get(key) ?? new Set()).add(id));
      else if (!placeholders.has(key)) placeholders.set(key, id);
    },
    /** Only while no concrete subject has the name. */
    placeholderOf,
    /** Nothing when several concrete subjects share the name. */
    find(name: string): string | undefined {
      const [only, another] = concrete.get(worldSubjectSlugKey(name)) ?? [];
      return another === undefined ? (only ?? placeholderOf(name)) : undefined;
    },
  };
  stored.forEach(namesakes.add);
  return namesakes;
}
