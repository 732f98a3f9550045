import { randomBytes } from "node:crypto";
import {
  type CraftCard,
  type CraftTeaching,
  cutText,
  type QuotedPassage,
  withoutWhiteSpace,
} from "@tessary/shared-contracts";
import { hashOf } from "../../../ground/content-hash";

const TITLE_LENGTH = 30;

/** A card that nobody has reviewed yet. */
export function newCraftCard(
  content: Pick<CraftCard, "category" | "termId" | "claim" | "tags" | "confidence">,
  teaching: CraftTeaching,
  createdAt: string,
): CraftCard {
  const { category, termId, claim, tags, confidence } = content;
  return {
    cardId: `card-${randomBytes(6).toString("hex")}`,
    category,
    termId,
    title: deriveCardTitle(claim.condensed),
    claim,
    tags,
    teachings: [teaching],
    dispute: false,
    status: "pending_review",
    rejectReason: null,
    confidence,
    createdAt,
    updatedAt: createdAt,
  };
}

/** A teaching that the author has not judged yet. */
export function newCraftTeaching(passage: QuotedPassage, note: string | null): CraftTeaching {
  const { materialId, materialContentHash, author, quote, anchor, originKind, bookTitle, originTier, evidence } =
    passage;
  return {
    teachingId: teachingIdFor(materialId, materialContentHash, quote),
    materialId,
    materialContentHash,
    author,
    quote,
    anchor,
    rank: "normal",
    note,
    stale: false,
    ...(originKind && { originKind }),
    ...(bookTitle !== undefined && { bookTitle }),
    ...(originTier && { originTier }),
    ...(evidence && { evidence }),
  };
}

/** The same quote of the same version of a material is the same teaching, however the quote is laid out. */
export function teachingIdFor(materialId: string, materialContentHash: string, quote: string): string {
  const words = withoutWhiteSpace(quote);
  return `tea-${hashOf([materialId, materialContentHash, words].join("\0")).slice(0, 12)}`;
}

/** The first sentence of the claim, or its beginning. */
export function deriveCardTitle(condensed: string): string {
  const [sentence = ""] = condensed.split(/[。！？!?\n]/, 1);
  return cutText(sentence, TITLE_LENGTH) || cutText(condensed, TITLE_LENGTH, "") || "未命名招式";
}
