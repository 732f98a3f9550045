import { type AssetCardType, isRecord, listOf } from "@tessary/shared-contracts";
import { randomLetters } from "../store/random-letters";
import type { CardRecord } from "./card-paths";

// All take the list as it is stored. Entries that the page cannot show pass through untouched.

const rawCardId = (entry: unknown): unknown => (isRecord(entry) ? entry.id : undefined);

/** Undefined when there is no such card any more. */
export function replaceCardById(stored: unknown, card: CardRecord): unknown[] | undefined {
  const list = listOf(stored);
  const place = list.findIndex((entry) => rawCardId(entry) === card.id);
  return place < 0 ? undefined : list.with(place, card);
}

export const appendCard = (stored: unknown, card: CardRecord): unknown[] => [...listOf(stored), card];

export const removeCardById = (stored: unknown, id: string): unknown[] =>
  listOf(stored).filter((entry) => rawCardId(entry) !== id);

export function createCardSkeleton(type: AssetCardType, untitledName: string, stored: unknown) {
  const taken = new Set(listOf(stored).map(rawCardId));
  return {
    id: newCardId(taken),
    type,
    name: untitledName,
    status: "draft",
    tags: [],
    relationships: [],
    sourceRefs: [],
  };
}

function newCardId(taken: ReadonlySet<unknown>): string {
  const id = `card-${randomLetters(6)}`;
  return taken.has(id) ? newCardId(taken) : id;
}
