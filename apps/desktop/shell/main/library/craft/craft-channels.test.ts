/*
 * Drives the craft channels through an application in memory, while a library opened over the same
 * database prepares data and looks at the results. The first three tests write to that shared
 * database; the first depends on a ledger row stored before the application starts. The two tables
 * at the end send faulty input: one to channels that reject, one to channels that answer with a
 * refusal.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CraftMergeReview, RequestChannel } from "@tessary/shared-contracts";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";
import { type CraftLibrary, openCraftLibrary, teachingOf } from "../../../../../../tests/support/craft-library";

/**
 * A directory of its own for each run, so that no earlier data is found in it.
 */
const home = mkdtempSync(join(tmpdir(), "craft-channels-"));
let application: ApplicationInMemory;
/** Over the application's own database. */
let library: CraftLibrary;
beforeAll(async () => {
  library = openCraftLibrary(join(home, ".brimel"));
  // Left as "running" in the middle of a phase, the way a process that ended during its work would
  // leave it.
  library.distillLedgers.upsertCraftDistillLedger({
    materialId: "mat-000000000001",
    contentHash: `sha256:${"a".repeat(64)}`,
    derivedHash: `sha256:${"a".repeat(64)}`,
    status: "running",
    stats: (await import("./distillation/ledger")).EMPTY_STATS,
    phase: "landing",
    error: null,
    distilledAt: null,
  });
  // Has to come after the ledger row: the first test expects the started application to report
  // that row as failed.
  application = await startApplicationInMemory(home);
});
// Both are shut before the directory is removed, since some platforms, Windows among them, refuse
// to delete a file that is still open.
afterAll(() => {
  library.close();
  application.quit();
  rmSync(home, { recursive: true });
});

/** As a page that does not keep to the types. */
const ask = (channel: RequestChannel, input?: unknown) => application.ask(channel, ...([input] as never));

it("says of an interrupted distillation that it was one", async () => {
  // The first four leave no usable id and so filter nothing; the last one names the row. All of
  // them must find it.
  for (const materialIds of [undefined, [], "mat", [1], ["mat-000000000001"]]) {
    expect(await ask("craft:distill-status", { materialIds })).toMatchObject([{ status: "failed", phase: null }]);
  }
});

it("carries a card from the review queue to the search of agents", async () => {
  const { cardId } = library.addCard("雨夜里先压后扬", { title: "雨夜" });
  // The three tags come down to one, 节奏: the # is stripped, the duplicate merged and the blank
  // dropped.
  expect(await ask("craft:card-list", { tags: ["#节奏", "节奏", " "], status: "pending_review" })).toMatchObject([
    { cardId, teachingCount: 1 },
  ]);
  // Has to be the text that the card was added with, or the id would belong to no teaching of it.
  const teachingId = teachingOf("雨夜里先压后扬").teachingId;
  const teachingRank = { teachingId, rank: "approved", note: " 讲得透 " };
  // A card still waiting for review cannot be recovered, so the request is refused. The rank was
  // set before that and stays.
  expect(await ask("craft:card-review", { cardId, teachingRank, action: "recover" })).toMatchObject({
    error: "invalid-state",
  });
  // Sends no rank, yet finds the approved one with its note trimmed: both come from the refused
  // request above.
  expect(await ask("craft:card-review", { cardId, action: "verify" })).toMatchObject({
    ok: true,
    card: { status: "verified", teachings: [{ rank: "approved", note: "讲得透" }] },
  });
  expect(library.entryOf(cardId)?.body).toContain("雨夜里先压后扬");
  // An empty claim counts as a field of the patch, and patching the claim sends a verified card
  // back to the queue.
  expect(await ask("craft:card-patch", { cardId, patch: { claim: {} } })).toMatchObject({
    card: { status: "pending_review" },
  });
  // Blanks around the id are trimmed. Reading answers with the card itself, without an ok around
  // it.
  expect(await ask("craft:card-get", { cardId: ` ${cardId} ` })).toMatchObject({ title: "雨夜" });
});

it("carries out what the author decides on a claim that resembles a card", async () => {
  const { terms, mergeReviews, addCard, cards } = library;
  // Two terms of one category: the first is merged into the second further down, after a review
  // has already named it.
  const [old, live] = terms.listCraftTerms({ category: "renshe" });
  const existing = addCard();
  const add = (reviewId: string, existingCardId = existing.cardId) => {
    // Takes away what belongs to a teaching alone; the rest is the quoted passage that a new claim
    // carries.
    const { teachingId: _, rank: _rank, note: _note, stale: _stale, ...passage } = teachingOf(reviewId);
    // Two sentences, so that the title of a card made from it shows the cut at the first 。.
    const claim = { condensed: "人物要有对照。否则单薄", points: [], scenarios: [], counterexamples: [] };
    const review: CraftMergeReview = {
      reviewId,
      newClaim: { ...passage, claim, category: "renshe", termId: old?.termId ?? "", tags: [], confidence: 0.5 },
      existingCardId,
      similarity: 0.9123,
      resolution: null,
      createdAt: "2031-01-01",
    };
    mergeReviews.insertCraftMergeReview(review);
    return reviewId;
  };

  const merged = add("mrev-000000000001");
  expect(await ask("craft:merge-review-resolve", { reviewId: merged, action: "merge" })).toMatchObject({
    ok: true,
    mergedIntoCardId: existing.cardId,
    review: { resolution: { action: "merge", note: null } },
  });
  // Without a note from the author, one is written from the similarity, 0.9123 shortened to 0.912.
  // The index is 1 because the card already had a teaching.
  expect(cards.getCraftCard(existing.cardId)?.teachings[1]?.note).toBe("并排对比合并（相似度 0.912）");
  // A decision is final: even a different action on the same review is refused.
  expect(await ask("craft:merge-review-resolve", { reviewId: merged, action: "dismiss" })).toEqual({
    ok: false,
    error: "invalid-state",
    message: "该并排任务已裁决（裁决后不可改）",
  });

  // No card is moved. The review added next still names the old term, which tests that its card
  // ends up under the live one.
  expect(await ask("craft:term-merge", { termId: old?.termId, mergeIntoTermId: live?.termId })).toMatchObject({
    movedCardCount: 0,
  });
  // Points to a card that does not exist, so merging fails. That failure leaves the review
  // undecided, and the next request can still settle it.
  const orphan = add("mrev-000000000002", "card-ffffffffffff");
  expect(await ask("craft:merge-review-resolve", { reviewId: orphan, action: "merge" })).toMatchObject({
    error: "not-found",
    message: "对比方既有卡已删除——无法合并（可改判 independent/dismiss）",
  });
  const reply = await ask("craft:merge-review-resolve", { reviewId: orphan, action: "independent", note: "另立" });
  const { createdCardId = "" } = reply as { createdCardId?: string };
  // The review said the old term; the card carries the one it was merged into. The author's note
  // goes to the teaching.
  expect(cards.getCraftCard(createdCardId)).toMatchObject({
    title: "人物要有对照",
    termId: live?.termId,
    status: "pending_review",
    teachings: [{ note: "另立" }],
  });
  // Decided reviews are hidden unless asked for. Both are there then, the merged one and the
  // independent one.
  expect(await ask("craft:merge-review-list")).toEqual([]);
  expect(await ask("craft:merge-review-list", { includeResolved: true })).toHaveLength(2);
});

/**
 * Well formed, so that the faults below lie in the other fields.
 */
const cardId = "card-000000000001";

// Requests that read: the promise rejects, and the message begins with the channel. With both
// status and sort wrong, only status is told, as it comes first in the schema.
it.each<[RequestChannel, unknown, string]>([
  ["craft:card-list", "all", "craft:card-list 入参须为对象"],
  [
    "craft:card-list",
    { status: "new", sort: "up" },
    "craft:card-list status 须为 pending_review|verified|rejected（收到：new）",
  ],
  ["craft:card-list", { category: 3 }, "craft:card-list category 须为 13 大类 slug 之一（收到：3）"],
  ["craft:card-list", { termId: "TERM-0000000A" }, "craft:card-list termId 形态非法（TERM-0000000A）"],
  ["craft:card-list", { materialId: " " }, "craft:card-list materialId 须为非空字符串"],
  ["craft:card-list", { tags: [1] }, "craft:card-list tags 须为字符串数组"],
  ["craft:card-get", undefined, "craft:card-get 需要 cardId"],
  ["craft:card-get", { cardId: "card-1234" }, "craft:card-get cardId 形态非法（须 card-<12hex>）"],
  ["craft:merge-review-list", { includeResolved: 1 }, "craft:merge-review-list includeResolved 须为 boolean"],
  ["craft:term-list", { status: "old" }, "craft:term-list status 须为 active|pending|merged（收到：old）"],
])("%s rejects %j", async (channel, input, message) => {
  await expect(ask(channel, input)).rejects.toThrow(message);
});

// Requests that change something: the promise resolves to a refusal whose message has no channel
// in front. The patch with a bad termId and a blank title tells of the title, because the schema's
// order counts and not the request's.
it.each<[RequestChannel, unknown, string]>([
  ["craft:distill-run", { materialIds: [" ", 1] }, "需要非空 materialIds 字符串数组"],
  ["craft:card-patch", {}, "需要 cardId"],
  ["craft:card-patch", { cardId: 5 }, "cardId 须为非空字符串"],
  ["craft:card-patch", { cardId, patch: [] }, "需要 patch 对象"],
  ["craft:card-patch", { cardId, patch: {} }, "patch 须至少含一个字段"],
  ["craft:card-patch", { cardId, patch: { termId: "x", title: " " } }, "title 须为非空字符串"],
  ["craft:card-patch", { cardId, patch: { termId: " term-00000001" } }, "termId 形态非法（须 term-<8hex>）"],
  ["craft:card-patch", { cardId, patch: { claim: { points: [" "] } } }, "claim.points 须为非空字符串数组"],
  ["craft:card-review", { cardId, rejectReason: "空话" }, "action 与 teachingRank 至少其一"],
  ["craft:card-review", { cardId, action: "keep" }, "action 须为 verify|reject|recover（收到：keep）"],
  [
    "craft:card-review",
    { cardId, teachingRank: { teachingId: "tea-000000000001" } },
    "teachingRank.rank 须为 approved|normal|rejected（收到：undefined）",
  ],
  ["craft:merge-review-resolve", { reviewId: "mrev-1" }, "reviewId 形态非法（须 mrev-<12hex>）"],
  ["craft:merge-review-resolve", { reviewId: "mrev-000000000001" }, "action 须为 merge|independent|dismiss"],
  ["craft:term-approve", { termId: "" }, "termId 须为非空字符串"],
  ["craft:term-merge", { termId: "term-00000001" }, "需要 termId 与 mergeIntoTermId（term-<8hex> 形态）"],
])("%s refuses %j", async (channel, input, message) => {
  expect(await ask(channel, input)).toEqual({ ok: false, error: "invalid-input", message });
});
