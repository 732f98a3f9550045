import {
  type AssetCard,
  cardAliases,
  groupByKey,
  subjectsReferredTo,
  type WorldPatchInput,
  type WorldSubject,
  worldSubjectSlug,
  worldSubjectSlugKey,
} from "@tessary/shared-contracts";
import { PLACEHOLDER_TYPE, type SubjectRegistration } from "./subject-identity";

/**
 * Extractors know a character by the name in the prose, everything else by its card. Tells the cards of the subjects that
 * a request names, also of those that stand only in a patch or in a reference. A stored subject that has no card yet gets
 * it too, so that the request finds it.
 */
export function tieToCards(
  cards: readonly AssetCard[],
  stored: readonly WorldSubject[],
  subjects: readonly SubjectRegistration[],
  patches: readonly WorldPatchInput[],
): { stored: readonly WorldSubject[]; subjects: readonly SubjectRegistration[] } {
  const findCard = createCardFinder(cards);
  const withCard = new Set(stored.filter(({ sourceCardId }) => sourceCardId).map(({ id }) => id));
  const cardOf = (subject: Named) => (withCard.has(subject.id) ? undefined : findCard(subject));

  const listed = new Set(subjects.map(({ id }) => id));
  const named = patches.flatMap(({ subjectId, value }) => [subjectId, ...subjectsReferredTo(value)]);
  const unlisted = [...new Set(named)].filter((id) => !listed.has(id));
  const tied = [
    ...subjects.map((subject) => {
      const card = subject.sourceCardId ? undefined : cardOf(subject);
      return card ? { ...subject, type: card.type, name: subject.name || card.name, sourceCardId: card.id } : subject;
    }),
    ...unlisted.flatMap((id) => {
      const card = cardOf({ id });
      return card ? { id, type: card.type, name: card.name, sourceCardId: card.id } : [];
    }),
  ];
  return { stored: withMissingCards(stored, tied, cardOf), subjects: tied };
}

type Named = Pick<WorldSubject, "id" | "name">;
export type CardFinder = (subject: Named) => AssetCard | undefined;

/** The one card that bears the subject's name, as its own or as an alias. None where two cards do. */
export function createCardFinder(cards: readonly AssetCard[]): CardFinder {
  const byId = new Map(cards.map((card) => [card.id, card]));
  const names = cards.flatMap((card) => {
    const keys = new Set([card.name, ...cardAliases(card)].flatMap(nameKey));
    return [...keys].map((key) => ({ key, card }));
  });
  const byName = groupByKey(names, ({ key }) => key);
  const bearersOf = (name = "") => nameKey(name).flatMap((key) => byName.get(key) ?? []);
  return ({ id, name }) => {
    const bearers = bearersOf(name);
    const [only, another] = bearers.length > 0 ? bearers : bearersOf(id);
    return byId.get(id) ?? (another ? undefined : only?.card);
  };
}

/** None for a name of which nothing is left, or all of these would be the same. */
function nameKey(name: string): string[] {
  return worldSubjectSlug(name) === worldSubjectSlug() ? [] : [worldSubjectSlugKey(name)];
}

function withMissingCards(
  stored: readonly WorldSubject[],
  tied: readonly SubjectRegistration[],
  cardOf: CardFinder,
): readonly WorldSubject[] {
  const held = new Set(stored.map(({ sourceCardId }) => sourceCardId));
  const free = new Set(tied.map(({ sourceCardId }) => sourceCardId).filter((cardId) => cardId && !held.has(cardId)));
  if (free.size === 0) return stored;
  const cardIds = new Map<string, string>();
  // Of several with the card's name, one that is more than a name has it.
  for (const subject of stored.toSorted((one, other) => Number(isPlaceholder(one)) - Number(isPlaceholder(other)))) {
    const card = cardOf(subject);
    if (card && free.delete(card.id)) cardIds.set(subject.id, card.id);
  }
  return stored.map((subject) => ({ ...subject, sourceCardId: subject.sourceCardId ?? cardIds.get(subject.id) }));
}

const isPlaceholder = ({ type }: WorldSubject) => type === PLACEHOLDER_TYPE;
