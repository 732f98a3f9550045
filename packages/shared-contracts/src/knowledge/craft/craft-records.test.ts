/*
 * Checks the schemas of craft cards and merge reviews against one valid card, and the wording of
 * two vocabularies in prompts. The card is built up from `claim` and `passage`, which the merge
 * review uses again, so a change to either reaches both tests.
 */
import { describe, expect, test } from "vitest";
import { formatCraftCardCategories } from "./card-categories";
import { type CraftCard, type CraftTeaching, craftCardSchema } from "./card-records";
import { formatCraftTypeVocab } from "./document-types";
import { craftMergeReviewSchema } from "./merge-reviews";

const claim = { condensed: "先抑后扬", points: ["压到读者难受为止"], scenarios: [], counterexamples: [] };
/**
 * The values fit together: the hash has 64 hex digits, and the quote's six characters span 10 to
 * 16, the end not included.
 */
const passage = {
  materialId: "mat-0123456789ab",
  materialContentHash: `sha256:${"0f".repeat(32)}`,
  author: null,
  quote: "他忽然笑了。",
  anchor: { chapterIndex: 0, charStart: 10, charEnd: 16, paraStart: 2, paraEnd: 3 },
};
const teaching: CraftTeaching = {
  teachingId: "tea-0123456789ab",
  ...passage,
  rank: "normal",
  note: null,
  stale: false,
};
const card: CraftCard = {
  cardId: "card-0123456789ab",
  category: "qingxu",
  termId: "term-01234567",
  title: "先抑后扬",
  claim,
  tags: [],
  teachings: [teaching],
  dispute: false,
  status: "pending_review",
  rejectReason: null,
  confidence: 0.9,
  createdAt: "2026-01-02T03:04:05.000Z",
  updatedAt: "2026-01-02T03:04:05.000Z",
};

describe("a craft card", () => {
  test("reads back as it was written", () => {
    expect(craftCardSchema.parse(card)).toEqual(card);
  });

  // An unknown author has to be given as null; leaving the key out is refused.
  const { author: _, ...anonymous } = teaching;
  // Each case spoils one field of a card that is otherwise valid, so nothing else can cause the
  // refusal. A term id takes 8 digits where a card id takes 12.
  test.each([
    ["without a teaching", { teachings: [] }],
    ["whose teaching does not say that its author is unknown", { teachings: [anonymous] }],
    ["of unknown origin", { teachings: [{ ...teaching, originTier: "unspecified" }] }],
    ["in a made-up category", { category: "other" }],
    ["with an id in capitals", { cardId: "card-0123456789AB" }],
    ["with a term id of the wrong length", { termId: "term-0123456789ab" }],
  ])("%s is refused", (_case, change) => {
    expect(craftCardSchema.safeParse({ ...card, ...change }).success).toBe(false);
  });
});

test("an open merge review needs no verdict, but all that a card is made of", () => {
  const newClaim = { claim, ...passage, category: "qingxu", termId: card.termId, tags: [], confidence: 0.7 };
  const review = {
    reviewId: "mrev-0123456789ab",
    newClaim,
    existingCardId: card.cardId,
    similarity: 0.9,
    resolution: null,
    createdAt: card.createdAt,
  };
  expect(craftMergeReviewSchema.parse(review)).toEqual(review);
  // An empty quote stands for the rule that a claim under review is held to the same standard as a
  // card's passage.
  expect(craftMergeReviewSchema.safeParse({ ...review, newClaim: { ...newClaim, quote: "" } }).success).toBe(false);
});

test("prompts show each vocabulary under its heading, one value a line", () => {
  const categories = formatCraftCardCategories().split("\n");
  // The heading and 13 categories. The first keeps its bracketed remark, since only those that
  // mention "epics" or "doc " are cut.
  expect(categories).toHaveLength(14);
  expect(categories[1]).toBe("qingxu：情绪手法：情绪点设计/情绪动态/情绪回报模式（先抑后扬等）");
  const types = formatCraftTypeVocab().split("\n");
  // The heading, eight types and the fallback, which comes last.
  expect(types).toHaveLength(10);
  expect(types[9]).toBe("uncategorized：兜底：无法归入上述 8 类的 craft 文档");
});
