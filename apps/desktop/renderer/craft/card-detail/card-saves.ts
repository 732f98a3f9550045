import type { CraftCard, CraftCardPatch, CraftCardReviewInput } from "@tessary/shared-contracts";
import { sendAndTell } from "../../shell/send-and-tell";
import { awaitBeforeClose } from "../../store/saves-under-way";
import { tellAuthor } from "../../store/tell-author";
import { useAppStore } from "../../store/use-app-store";

/** Stores a change of a card. False when it was refused; the author knows why, and of a success unless it is `quiet`. */
export function savePatch(
  { cardId, title, status }: CraftCard,
  patch: CraftCardPatch,
  { quiet = false } = {},
): Promise<boolean> {
  const save = sendAndTell(() => useAppStore.getState().patchCraftCard(cardId, patch), "craft.toast.saveFailed").then(
    (reply) => {
      if (!reply) return false;
      const isDowngraded = status === "verified" && reply.card.status === "pending_review";
      if (!quiet) {
        tellAuthor(useAppStore, "success", isDowngraded ? "craft.toast.savedDowngraded" : "craft.toast.saved");
      }
      return true;
    },
  );
  awaitBeforeClose(title, save);
  return save;
}

/** Judges a card or one of its teachings. False when it was refused. */
export async function runReview(input: CraftCardReviewInput, successKey: string): Promise<boolean> {
  const reply = await sendAndTell(() => useAppStore.getState().reviewCraftCard(input), "craft.toast.reviewFailed");
  if (reply) tellAuthor(useAppStore, "success", successKey);
  return reply !== undefined;
}
