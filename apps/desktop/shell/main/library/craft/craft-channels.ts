/*
 * Connects the craft channels to the repositories, the merge reviews and the distillation. Input
 * for reading passes through `checked`, which throws with the channel's name in front; input for
 * changes passes through `change`, which turns faults and thrown errors into refusals. The two
 * distillation channels sort out their ids by hand and use no schema.
 */
import { errorMessage, isRecord, refuse, textsIn } from "@tessary/shared-contracts";
import type { z } from "zod";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import {
  cardGetInput,
  cardListInput,
  cardPatchInput,
  cardReviewInput,
  mergeReviewInput,
  mergeReviewListInput,
  termApprovalInput,
  termListInput,
  termMergeInput,
} from "./channel-inputs";
import type { Craft } from "./craft";
import type { CraftDistillation } from "./distillation/distillation";
import { queueDistillations } from "./distillation/queue-distillations";
import { resolveMergeReview } from "./resolve-merge-review";

export interface CraftChannelsNeeds {
  craft: Craft;
  craftDistillation: CraftDistillation;
  log: Logger;
}

/**
 * Cards, their terms, and what waits for the author. Requests that change something always get an answer; those that read
 * reject when they are wrong.
 */
export function registerCraftIpc(
  channels: DesktopChannels,
  { craft, craftDistillation, log }: CraftChannelsNeeds,
): void {
  const { tessaryCraftCardRepository: cards, tessaryCraftTermRepository: terms, mergeReviews, distillLedgers } = craft;

  /** Answers with what the work answers, or with the reason why it came to nothing. */
  const change = async <Input, Reply>(
    schema: z.ZodType<Input>,
    given: unknown,
    warning: string,
    work: (input: Input) => Reply | Promise<Reply>,
  ) => {
    const { data: input, error: fault } = schema.safeParse(given);
    // Faulty input is refused before any work starts, and without a log entry.
    if (fault) return refuse("invalid-input", firstFault(fault));
    try {
      // The await keeps a rejected promise inside this try; returned bare, it would slip past the
      // catch.
      return await work(input as Input);
    } catch (error) {
      log.warn({ err: errorMessage(error) }, warning);
      return refuse("operation-failed", errorMessage(error));
    }
  };

  channels.answer("craft:distill-run", (input: unknown) => {
    // Blank ids and values that are no texts are dropped, so [" ", 1] leaves nothing and is
    // refused. The ids that remain are passed on untrimmed.
    const materialIds = isRecord(input) ? textsIn(input.materialIds).filter((id) => id.trim() !== "") : [];
    return materialIds.length === 0
      ? refuse("invalid-input", "需要非空 materialIds 字符串数组")
      : queueDistillations(materialIds, { craftDistillation, distillLedgers, log });
  });
  channels.answer("craft:distill-status", (input: unknown) => {
    // Missing and null ids count as an empty list, without a warning.
    const materialIds = isRecord(input) ? (input.materialIds ?? []) : [];
    if (!Array.isArray(materialIds)) {
      log.warn({ type: typeof materialIds }, "craft:distill-status materialIds 形态坏——忽略该过滤键（返回全部台账行）");
    }
    // An empty list means no filter: a request with nothing but blank ids gets all ledger rows.
    return craftDistillation.listDistillations(textsIn(materialIds).filter((id) => id.trim() !== ""));
  });

  channels.answer("craft:card-list", (input) => cards.listCraftCards(checked("craft:card-list", cardListInput, input)));
  channels.answer("craft:card-get", (input) =>
    cards.getCraftCard(checked("craft:card-get", cardGetInput, input).cardId),
  );

  // A refusal from the repository itself goes back unchanged; only what it throws becomes
  // operation-failed.
  channels.answer("craft:card-patch", (given) =>
    change(cardPatchInput, given, "craft:card-patch repository threw", ({ cardId, patch }) =>
      cards.patchCraftCard(cardId, patch),
    ),
  );

  // Up to two separate writes. When the rank is stored and the action is then refused, the rank
  // stays.
  channels.answer("craft:card-review", (given) =>
    change(cardReviewInput, given, "craft:card-review repository threw", async (review) => {
      const { cardId, action, rejectReason, teachingRank } = review;
      // First, so that a card is not verified or rejected by a request that then fails.
      if (teachingRank) {
        const { teachingId, rank, note } = teachingRank;
        const ranked = cards.updateCraftTeachingRank(cardId, teachingId, rank, note);
        // A refused rank ends the request, so the action is not tried.
        if (!ranked.ok) return ranked;
      }
      if (action) {
        const reviewed = await cards.reviewCraftCard(cardId, action, { rejectReason });
        if (!reviewed.ok) return reviewed;
      }
      // Read again after the writes, so that the answer shows the new rank and the new status
      // together. Null means that the card is gone by now.
      const card = cards.getCraftCard(cardId);
      return card ? { ok: true as const, card } : refuse("not-found", "回读卡失败（并发删除？）");
    }),
  );

  channels.answer("craft:merge-review-list", (input) =>
    mergeReviews.listCraftMergeReviews(checked("craft:merge-review-list", mergeReviewListInput, input)),
  );
  // Gets the whole craft object, since a decision can touch cards as well as the review.
  channels.answer("craft:merge-review-resolve", (given) =>
    change(mergeReviewInput, given, "craft:merge-review-resolve action threw", (input) =>
      resolveMergeReview(craft, input),
    ),
  );

  channels.answer("craft:term-list", (input) => terms.listCraftTerms(checked("craft:term-list", termListInput, input)));
  channels.answer("craft:term-approve", (given) =>
    change(termApprovalInput, given, "craft:term-approve repository threw", ({ termId }) =>
      terms.approveCraftTerm(termId),
    ),
  );
  channels.answer("craft:term-merge", (given) =>
    change(termMergeInput, given, "craft:term-merge repository threw", ({ termId, mergeIntoTermId }) =>
      terms.mergeCraftTerm(termId, mergeIntoTermId),
    ),
  );
}

/** Throws what is wrong with the request. */
function checked<Output>(channel: string, schema: z.ZodType<Output>, input: unknown): Output {
  const { data, error } = schema.safeParse(input);
  // The channel's name goes in front because a rejection carries nothing but its message:
  // "craft:card-get 需要 cardId".
  if (error) throw new Error(`${channel} ${firstFault(error)}`);
  return data as Output;
}

/**
 * Issues follow the order of the schema's fields, so the first one is the topmost faulty field.
 * Without any issue the text is empty.
 */
const firstFault = ({ issues: [issue] }: z.ZodError): string => issue?.message ?? "";
