import { CARD_CRAFT_ID_PREFIX, type CraftCard, craftCategoryGlossLabel } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { hashOf } from "../../../ground/content-hash";
import { storeCraftEntry } from "../craft-entries";
import type { CraftCardRow } from "./card-row";

/** Tells the cards in the craft index from documents and from passages of materials. */
export const CRAFT_CARD_SOURCE_KIND = "craft_card";

export const cardCraftId = (cardId: string): string => `${CARD_CRAFT_ID_PREFIX}${cardId}`;

/** Makes the card known to the craft search. Only verified cards may be. */
export function writeCardEntry(db: Database, { card, claimModel, claimDim }: CraftCardRow): void {
  const termName =
    db.prepare<[string], string>("SELECT name FROM tessary_craft_term WHERE term_id = ?").pluck().get(card.termId) ??
    card.termId;
  const body = buildCardEntryBody(card, termName);
  storeCraftEntry(db, {
    craftId: cardCraftId(card.cardId),
    craftType: card.category,
    sourceKind: CRAFT_CARD_SOURCE_KIND,
    name: card.title,
    bodyText: body,
    tags: card.tags,
    source: termName,
    // An entry without a hash counts as one that waits for its vector.
    hash: claimModel === null ? null : computeCardEntryHash(body),
    model: claimModel,
    dim: claimDim,
  });
}

/** What the search by words reads, and what agents see of a card whose record cannot be read. */
function buildCardEntryBody({ category, title, claim, teachings }: CraftCard, termName: string): string {
  return [
    `词目：${termName}`,
    `大类：${craftCategoryGlossLabel(category)}`,
    `招式：${title}`,
    `主张：${claim.condensed}`,
    ...listBlock("操作要点", claim.points),
    ...listBlock("适用场景", claim.scenarios),
    ...listBlock("反例", claim.counterexamples),
    ...listBlock(
      "多来源讲法",
      teachings.map(({ quote, author }) => `引文：「${quote}」${author === null ? "" : `（${author}）`}`),
    ),
  ].join("\n\n");
}

const computeCardEntryHash = (body: string): string => hashOf(body);

const listBlock = (label: string, items: readonly string[]) =>
  items.length > 0 ? [`${label}：\n${items.map((item) => `- ${item}`).join("\n")}`] : [];
