import { z } from "zod";
import { freeMap, nonEmptyText } from "../record-rules/field-rules";
import { draftList } from "../record-rules/list-draft";
import { isRecord, recordOf } from "../text/record";
import { type AssetCard, assetCardSchema } from "./card-records";

export const assetCardActionSchema = z.discriminatedUnion("op", [
  z.object({ op: z.literal("add_card"), card: assetCardSchema }),
  z.object({ op: z.literal("update_card"), cardId: nonEmptyText, patch: freeMap }),
  z.object({ op: z.literal("remove_card"), cardId: nonEmptyText }),
]);
export type AssetCardAction = z.infer<typeof assetCardActionSchema>;

/**
 * Adding a card under a taken id and changing a card that is not there do nothing. A patch is not checked against
 * the card, so the caller validates the resulting list before it stores it.
 */
export function applyAssetCardActions(cards: readonly AssetCard[], actions: readonly AssetCardAction[]): AssetCard[] {
  const draft = draftList(cards);
  for (const action of actions) {
    if (action.op === "add_card") {
      if (!draft.find(action.card.id)) draft.append(action.card);
    } else if (action.op === "update_card") {
      const card = draft.find(action.cardId);
      if (card) draft.replace(patchedCard(card, action.patch));
    } else if (action.op === "remove_card") {
      draft.remove(action.cardId);
    }
  }
  return draft.items();
}

/** A card keeps its identity and its type, whatever the patch says. */
function patchedCard(card: AssetCard, patch: Record<string, unknown>): AssetCard {
  return { ...laidOver(card, patch), id: card.id, type: card.type } as AssetCard;
}

/** Member by member, in groups as well: a patch names only what it changes. Null removes; a list replaces the list. */
function laidOver(stored: Record<string, unknown>, patch: Record<string, unknown>): Record<string, unknown> {
  const merged = { ...stored };
  for (const [member, value] of Object.entries(patch)) {
    if (value === null) delete merged[member];
    else if (isRecord(value)) merged[member] = laidOver(recordOf(stored[member]) ?? {}, value);
    else if (value !== undefined) merged[member] = value;
  }
  return merged;
}
