/*
 * Pins down the pure functions of `craft-view`: tiers, filters, queue order, grouping, counts,
 * distillation badges and the parsing of list fields. Small builders make cards and reviews with
 * only the fields those functions read, so each case names just what it is about. The case on
 * notes also goes through the real English texts, so a change of wording there can break it.
 */
import type {
  CraftCardSummary,
  CraftDistillLedger,
  CraftDistillProgressEvent,
  CraftMergeReview,
  CraftTerm,
} from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { translate } from "../locales/translate";
import {
  craftConfidenceTier,
  craftDoneTooltipLines,
  craftQueueCards,
  craftStats,
  filterCraftCards,
  filterCraftMergeReviews,
  groupCraftCardsByMaterial,
  linesOf,
  materialDistillBadge,
} from "./craft-view";

/**
 * The cast hides the fields left out, so a function that starts to read another one gets undefined
 * here until a default is added. The defaults make a card that is pending, undisputed and halfway
 * sure.
 */
const card = (cardId: string, rest: Partial<CraftCardSummary> = {}) =>
  ({
    cardId,
    status: "pending_review",
    dispute: false,
    confidence: 0.5,
    staleTeachingCount: 0,
    updatedAt: "2026-01-01T00:00:00.000Z",
    materialIds: [],
    tags: [],
    ...rest,
  }) as unknown as CraftCardSummary;
/**
 * Open unless a resolution is given. The claim bears the tag "甲", which the filter cases count on.
 */
const review = (existingCardId: string, materialId = "m", resolution: unknown = null) =>
  ({ existingCardId, resolution, newClaim: { materialId, tags: ["甲"] } }) as unknown as CraftMergeReview;
/**
 * Joins the ids in order, so that one string checks both which cards came out and how they are
 * sorted.
 */
const ids = (cards: CraftCardSummary[]) => cards.map(({ cardId }) => cardId).join(" ");

it("rates confidence with both borders in the higher tier", () => {
  // 0.5 and 0.8 already belong to the tier above them, while 0.4999 and 0.7999 just miss it.
  expect([0.4999, 0.5, 0.7999, 0.8].map(craftConfidenceTier)).toEqual(["low", "mid", "mid", "high"]);
});

it("filters by any of the tags and any of a card's materials; decided reviews are gone", () => {
  const cards = [card("a", { tags: ["乙"], materialIds: ["m", "n"] }), card("b", { status: "rejected" })];
  // An empty list of tags restricts nothing; even the card without tags passes.
  expect(ids(filterCraftCards(cards, { tags: [] }))).toBe("a b");
  // Card "a" has only "乙" of the two tags, and "n" is the second of its materials; either match
  // would fail if all tags or only the first material counted.
  expect(ids(filterCraftCards(cards, { tags: ["甲", "乙"], materialId: "n" }))).toBe("a");
  expect(ids(filterCraftCards(cards, { status: "rejected" }))).toBe("b");

  const reviews = [review("a"), review("b", "n"), review("c", "m", { action: "merge" })];
  // The third review has a resolution and drops out even with an empty filter.
  expect(filterCraftMergeReviews(reviews, {})).toHaveLength(2);
  expect(filterCraftMergeReviews(reviews, { materialId: "n", tags: ["甲"] })).toEqual([reviews[1]]);
  expect(filterCraftMergeReviews(reviews, { tags: ["丙"] })).toEqual([]);
});

it("queues what needs the author: duplicates, disputes, then the least sure and the latest", () => {
  const cards = [
    card("settled", { status: "verified" }),
    card("old"),
    card("new", { updatedAt: "2026-02-01T00:00:00.000Z" }),
    card("unsure", { confidence: 0.3 }),
    card("stale", { status: "verified", staleTeachingCount: 1, confidence: 0.9 }),
    card("disputed", { status: "rejected", dispute: true, confidence: 0.1 }),
    card("duplicate", { confidence: 0.9 }),
  ];
  // Each key decides only where those before it tie. "duplicate" leads despite its 0.9, then the
  // dispute, though that card is rejected. The rest go by confidence: 0.3, then the two at 0.5
  // with the later one first, then 0.9. "settled" is verified with nothing open, so it is missing.
  expect(ids(craftQueueCards(cards, [review("duplicate")]))).toBe("duplicate disputed unsure new old stale");
});

it("lists a card under each of its materials, those without one last", () => {
  const groups = groupCraftCardsByMaterial([
    card("c"),
    card("a", { materialIds: ["m2", "m1"] }),
    card("b", { materialIds: ["m1"] }),
  ]);
  // Materials come in the order in which they are first met: "a" names m2 before m1. Card "c" was
  // first in the input, yet its group without a material still closes the list.
  expect(groups.map(({ materialId, cards }) => [materialId, ids(cards)])).toEqual([
    ["m2", "a"],
    ["m1", "a b"],
    [undefined, "c"],
  ]);
});

it("counts a disputed rejected card on both sides", () => {
  const terms = [{ status: "pending" }, { status: "merged" }] as CraftTerm[];
  // Card "a" adds one to `rejected` and one to `dispute`. The merged term is not counted as
  // pending.
  expect(craftStats([card("a", { status: "rejected", dispute: true }), card("b")], terms)).toEqual({
    pending: 1,
    verified: 0,
    rejected: 1,
    dispute: 1,
    pendingTerms: 1,
  });
});

const stats = { newCards: 3, mergedAuto: 2 };
type Live = Partial<CraftDistillProgressEvent> | undefined;
// The columns are the live event, the stored ledger and the expected badge. A live run or wait
// beats a stored "done", but a live "done" gives way to the ledger. A run without a phase yet
// shows as pending, from either source.
it.each<[Live, Partial<CraftDistillLedger> | undefined, object]>([
  [{ status: "running", phase: "landing", elapsedMs: 9 }, { status: "done" }, { state: "running", elapsedMs: 9 }],
  [{ status: "running", phase: null }, undefined, { state: "pending" }],
  [{ status: "pending" }, { status: "done" }, { state: "pending" }],
  [undefined, undefined, { state: "idle" }],
  [{ status: "done" }, { status: "running", phase: "dedup" }, { state: "running", phase: "dedup", elapsedMs: 0 }],
  [undefined, { status: "running", phase: null }, { state: "pending" }],
  [undefined, { status: "done", error: null }, { state: "done", cardCount: 5 }],
  [undefined, { status: "failed", error: "断网" }, { state: "failed", error: "断网" }],
  [undefined, { status: "material-deleted" }, { state: "material-deleted" }],
])("heard %j, stored %j: %j", (live, ledger, badge) => {
  const ledgers = ledger ? [{ materialId: "m", stats, ...ledger } as CraftDistillLedger] : [];
  const progress = (live ? { m: live } : {}) as Record<string, CraftDistillProgressEvent>;
  const shown = materialDistillBadge("m", ledgers, progress);
  // Matches only the fields named in the row, so a "done" badge may carry its stats and counts
  // besides; its 5 cards are 3 new and 2 merged.
  expect(shown).toMatchObject(badge);
  // No merge reviews and no error leave just the two lines of counts.
  if (shown.state === "done") expect(craftDoneTooltipLines(shown, (key) => key)).toHaveLength(2);
});

it("tells each note on a distillation in the language of the window", () => {
  // Three notes joined by "；", with the same mark inside the first and the second. Only the two
  // that stand before the start of a known note may split the text; "；1 条 / 夜里" looks close to one
  // but must stay whole.
  const error =
    "有 2 段正文，模型两次都没有给出能读的回答，没有成卡（开头是：雨停了；1 条 / 夜里）——重蒸时只补这几段；" +
    "1 条主张归类失败已丢弃（先抑后扬；再抑）——词表校准后可重蒸找回；" +
    "去重不可用（未配置 embedding 模型）——全部按新建卡落库，人审时请留意重复主张";
  const ledger = { materialId: "m", status: "done", stats: { ...stats, mergeReviews: 1 }, error };
  const badge = materialDistillBadge("m", [ledger as CraftDistillLedger], {});
  // Narrows the type for the call below and fails the test if the state is another one.
  if (badge.state !== "done") return expect.unreachable();
  // Skips the two lines of counts; what remains is the line on merge reviews and one for each
  // note.
  const [, , ...notes] = craftDoneTooltipLines(badge, (key, values) => translate("en-US", key, values));
  expect(notes).toEqual([
    "1 claim is close to existing cards and went to the craft page for you to compare",
    expect.stringMatching(/^Note: 2 passages .+雨停了；1 条 \/ 夜里/),
    expect.stringMatching(/^Note: 1 claim .+先抑后扬；再抑/),
    expect.stringMatching(/^Note: There is no embedding model/),
  ]);
});

it("reads a list field line by line, without blanks of any kind", () => {
  // The ideographic space, the carriage return and the no-break space all go with `trim`, so a
  // line made of them counts as empty.
  expect(linesOf("\u3000先抑\r\n\n \u00a0\n后扬 ")).toEqual(["先抑", "后扬"]);
});
