import type { BrimelDesktop, CraftCardPatch, CraftCardReply, CraftCardReviewInput } from "@tessary/shared-contracts";
import { createQueue } from "../queue";
import { craftRequests } from "./craft-requests";

interface CardTurns {
  inTurn: ReturnType<typeof createQueue>;
  unanswered: number;
  refusedSave?: Promise<CraftCardReply>;
}

/**
 * Sends the changes of one card one after another. Correcting a claim and pressing "verify" come at the same moment, and
 * a verdict that overtook the text would be taken back by it. A verdict on a text that was refused is not sent: it gets
 * the refusal of that text.
 */
export function createCardChanges(desktop: BrimelDesktop) {
  const { patchCraftCardApi, reviewCraftCardApi } = craftRequests(desktop);
  const cards = new Map<string, CardTurns>();

  async function change(cardId: string, send: (card: CardTurns) => Promise<CraftCardReply>): Promise<CraftCardReply> {
    const card = cards.get(cardId) ?? { inTurn: createQueue(), unanswered: 0 };
    cards.set(cardId, card);
    card.unanswered += 1;
    try {
      return await card.inTurn(() => send(card));
    } finally {
      card.unanswered -= 1;
      if (card.unanswered === 0) cards.delete(cardId);
    }
  }

  return {
    save: (cardId: string, patch: CraftCardPatch) =>
      change(cardId, async (card) => {
        const save = patchCraftCardApi({ cardId, patch });
        const isStored = await save.then(
          ({ ok }) => ok,
          () => false,
        );
        if (!isStored) card.refusedSave ??= save;
        return save;
      }),
    review: (input: CraftCardReviewInput) =>
      change(input.cardId, async ({ refusedSave }) =>
        input.action && refusedSave ? refusedSave : reviewCraftCardApi(input),
      ),
  };
}
