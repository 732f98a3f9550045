/*
 * Runs the craft card store against a library opened anew for each test, and checks what a change
 * leaves behind in three places: the card's row, its search entry and its claim vector. A test
 * adds cards with `addCard`, drives them through the store's methods, then reads the three back.
 * The embedding provider is shared state that tests alter midway through `provider.model` and
 * `provider.embed`, so the order of assignments and awaited calls matters. Some tests write to the
 * tables with SQL, to reach states that the store itself would refuse to produce.
 */
import { CRAFT_CARD_STATUSES, type CraftCard, type ResolvedModel } from "@tessary/shared-contracts";
import fc from "fast-check";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type CraftLibrary,
  openCraftLibrary,
  teachingOf,
  vectorFor,
} from "../../../../../../../tests/support/craft-library";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { floatArrayToBuffer } from "../../../story/story-index/vector-table";
import { queryCraftTool } from "../../../story/story-search/query-craft";

let library: CraftLibrary;
beforeEach(() => {
  library = openCraftLibrary();
});
afterEach(() => library.close());

/**
 * Reads `library` when called, so it follows the one opened for the running test. Undefined means
 * that there is no readable card.
 */
const statusOf = (cardId: string) => library.cards.getCraftCard(cardId)?.status;

it("keeps exactly the verified cards in the search, each with the vector of its present claim", async () => {
  const { cards, terms, provider, addCard, entryOf, vectorOf } = library;
  const [first, , third] = terms.listCraftTerms();
  const chooseModel = (model: string | undefined) => {
    provider.model = model;
  };
  // The replies are ignored on purpose: a refused step, such as `recover` on a pending card, must
  // leave the three places in agreement too.
  const steps = {
    verify: (id: string) => cards.reviewCraftCard(id, "verify"),
    reject: (id: string) => cards.reviewCraftCard(id, "reject", { rejectReason: "空话" }),
    recover: (id: string) => cards.reviewCraftCard(id, "recover"),
    retitle: (id: string) => cards.patchCraftCard(id, { title: "欲扬先抑" }),
    // The position goes into the claim, so each rewrite in a run brings a new text and needs a new
    // vector.
    rewrite: (id: string, at: number) => cards.patchCraftCard(id, { claim: { condensed: `第${at}种说法` } }),
    // Odd positions take the first term and even ones the third, so that a card can move between
    // terms within one run.
    refile: (id: string, at: number) => cards.patchCraftCard(id, { termId: (at % 2 ? first : third)?.termId }),
    // Only three quotes are possible, so that repeats occur: positions 1 and 4 both teach 引文1, and
    // the second of them meets a teaching the card already has.
    teach: (id: string, at: number) => cards.appendCraftTeaching(id, teachingOf(`引文${at % 3}`)),
    rank: (id: string) => cards.updateCraftTeachingRank(id, teachingOf("先压后扬").teachingId, "approved"),
    age: () => cards.markCraftTeachingsStaleByMaterial("mat-000000000001"),
    loseModel: () => chooseModel(undefined),
    chooseModel: () => chooseModel("embedder"),
    rebuild: () => cards.reindexAllCards(),
  };
  const names = Object.keys(steps) as (keyof typeof steps)[];
  // The 60 runs share one library, since `beforeEach` runs once for the whole test. The model
  // chosen last in one run is therefore still in force when the next begins.
  await fc.assert(
    fc.asyncProperty(fc.array(fc.constantFrom(...names), { maxLength: 14 }), async (order) => {
      const { cardId } = addCard();
      for (const [at, step] of order.entries()) {
        await steps[step](cardId, at);
        const row = cards.getCraftCardRow(cardId);
        // The row cannot be missing here, as the card is deleted only after the last step.
        const { card, claimModel, claimDim } = row as NonNullable<typeof row>;
        const entry = entryOf(cardId);
        // Holds in both directions: a verified card without an entry fails, and so does an entry
        // left behind when a card goes back to review.
        expect(entry !== undefined).toBe(card.status === "verified");
        if (entry) {
          expect(entry).toMatchObject({ type: card.category, model: claimModel, dim: claimDim });
          expect(entry.hash === null).toBe(claimModel === null);
          expect(entry.body).toContain(card.claim.condensed);
        }
        // Looked up whatever the status, because pending and rejected cards keep their vectors for
        // comparison with new claims. The category is compared only beside an entry: refiling a
        // card under the same claim leaves the vector's old category in place until the card is
        // verified again.
        const vector = vectorOf(cardId);
        expect(vector?.embedding).toEqual(
          claimModel === null ? undefined : floatArrayToBuffer(vectorFor(card.claim.condensed)),
        );
        // The search by meaning looks for a category among the vectors.
        if (entry && vector) expect(vector.type).toBe(card.category);
      }
      // Deleting must clear the entry and the vector along with the row.
      cards.deleteCraftCardRow(cardId);
      expect([cards.getCraftCard(cardId), entryOf(cardId), vectorOf(cardId)]).toEqual([null, undefined, undefined]);
    }),
    { numRuns: 60 },
  );
});

it("describes a card to the search in the words of the author's vocabulary", async () => {
  const { cards, addCard, entryOf } = library;
  // The empty `scenarios` and the null author are there to show that an empty list gets no heading
  // and an unnamed speaker no brackets.
  const { cardId } = addCard("先压后扬", {
    title: "欲扬先抑",
    claim: { condensed: "先压后扬", points: ["压到读者着急", "再放"], scenarios: [], counterexamples: ["压得太久"] },
    teachings: [teachingOf("压得越低"), { ...teachingOf("弹得越高"), author: null }],
  });
  await cards.reviewCraftCard(cardId, "verify");
  // No model has been chosen in this test, so the entry is written without one and can be found by
  // its words alone.
  expect(entryOf(cardId)).toMatchObject({ source: "同类场景变奏", model: null, hash: null });
  expect(entryOf(cardId)?.body).toBe(`词目：同类场景变奏

大类：结构打法

招式：欲扬先抑

主张：先压后扬

操作要点：
- 压到读者着急
- 再放

反例：
- 压得太久

多来源讲法：
- 引文：「压得越低」（讲者）
- 引文：「弹得越高」`);
});

it("reviews a card only as its status allows", async () => {
  const { cards, addCard } = library;
  // The columns are verify, reject and recover, in the order of the loop below. Verifying a
  // verified card is refused here because none of its teachings is stale; a stale one would make
  // it reviewable again.
  const outcomes: Record<CraftCard["status"], (CraftCard["status"] | "invalid-state")[]> = {
    pending_review: ["verified", "rejected", "invalid-state"],
    verified: ["invalid-state", "rejected", "invalid-state"],
    rejected: ["invalid-state", "invalid-state", "pending_review"],
  };
  for (const status of CRAFT_CARD_STATUSES) {
    for (const [at, action] of (["verify", "reject", "recover"] as const).entries()) {
      // A new card for each pair, so that one review cannot change the status the next one starts
      // from.
      const { cardId } = addCard("先压后扬", { status });
      const reply = await cards.reviewCraftCard(cardId, action);
      expect(reply.ok ? reply.card.status : reply.error, `${status}, ${action}`).toBe(outcomes[status][at]);
      expect(statusOf(cardId)).toBe(reply.ok ? reply.card.status : status);
    }
  }
});

it("takes an edit or nothing", async () => {
  const { cards, terms, addCard, database } = library;
  const { cardId } = addCard();
  await cards.reviewCraftCard(cardId, "verify");
  const before = cards.getCraftCard(cardId);
  // The term exists, but its category is not one the schema knows, so looking it up gives no
  // category and the patch is refused just as for an unknown term.
  database
    .getDb()
    .exec(
      "INSERT INTO tessary_craft_term (term_id, category, name, status) VALUES ('term-0000000a', 'old', '旧', 'active')",
    );
  for (const patch of [{ termId: "term-ffffffff" }, { termId: "term-0000000a" }, { title: "" }, { tags: [""] }]) {
    expect(await cards.patchCraftCard(cardId, patch)).toEqual({ ok: false, error: "invalid-input" });
  }
  expect(await cards.patchCraftCard("card-ffffffffffff", {})).toEqual({ ok: false, error: "not-found" });
  // Compares the whole card, `updatedAt` included: a refused patch must not write even a new time.
  expect(cards.getCraftCard(cardId)).toEqual(before);

  const [term] = terms.listCraftTerms({ category: "renshe" });
  // Parts of a claim are replaced one by one. The empty `points` counts as a value and clears the
  // list, while `condensed`, left out of the patch, stays.
  const refiled = await cards.patchCraftCard(cardId, { termId: term?.termId, claim: { points: [] } });
  expect(refiled).toMatchObject({
    ok: true,
    card: { category: "renshe", status: "pending_review", claim: { condensed: "先压后扬", points: [] } },
  });
  await cards.reviewCraftCard(cardId, "reject", { rejectReason: "空话" });
  expect(await cards.patchCraftCard(cardId, { title: "新" })).toEqual({ ok: false, error: "rejected-card" });

  const taught = teachingOf("先压后扬");
  // The card already has this teaching under the same id, so it comes back untouched and still
  // rejected.
  expect(cards.appendCraftTeaching(cardId, taught)).toMatchObject({ ok: true, card: { status: "rejected" } });
  // The same quote with another id would take the place of the known teaching, but the result does
  // not pass the card's schema and nothing is stored.
  expect(cards.appendCraftTeaching(cardId, { ...taught, teachingId: "tea-x" })).toMatchObject({ ok: false });
  // A quote that is new to the card reopens it and clears the reason for its rejection. The list
  // also shows that the refused id left no trace.
  expect(cards.appendCraftTeaching(cardId, teachingOf("又一处"))).toMatchObject({
    card: { status: "pending_review", rejectReason: null, teachings: [taught, teachingOf("又一处")] },
  });
});

it("judges a card as it is when the provider has answered, not as it was before", async () => {
  const { cards, provider, addCard, vectorOf } = library;
  provider.model = "embedder";
  const answerAfter = (change: (cardId: string) => unknown, cardId: string) => {
    // Holds up one call only. The plain `embed` is put back first, since `change` may ask for a
    // vector itself and would otherwise set off the same change again.
    provider.embed = async (_, texts) => {
      provider.embed = async (_model, later) => later.map(vectorFor);
      await change(cardId);
      return texts.map(vectorFor);
    };
  };

  const rejected = addCard("甲").cardId;
  answerAfter((id) => cards.reviewCraftCard(id, "reject"), rejected);
  // The review passes its first check, waits for the vector, and is refused by the second check
  // inside the transaction, which reads the card anew.
  expect(await cards.reviewCraftCard(rejected, "verify")).toEqual({ ok: false, error: "invalid-state" });
  expect(statusOf(rejected)).toBe("rejected");

  const rewritten = addCard("乙").cardId;
  const rewrite = (id: string) => cards.patchCraftCard(id, { claim: { condensed: "丙" } });
  answerAfter(rewrite, rewritten);
  // The answer for 乙 arrives when the card already says 丙 and has a vector for it. Storing the
  // late one would file the card under a claim it no longer makes.
  await cards.reviewCraftCard(rewritten, "verify");
  expect(vectorOf(rewritten)?.embedding).toEqual(floatArrayToBuffer(vectorFor("丙")));

  const swept = addCard("丁").cardId;
  answerAfter((id) => cards.patchCraftCard(id, { claim: { condensed: "戊" } }), swept);
  // The same race during a rebuild: the claim goes from 丁 to 戊 while the provider is being waited
  // for, and the later text must win.
  await cards.reindexAllCards();
  expect(vectorOf(swept)?.embedding).toEqual(floatArrayToBuffer(vectorFor("戊")));
});

it("leaves a claim without a vector rather than compare those of two models", async () => {
  const { cards, provider, addCard, logged } = library;
  provider.model = "embedder";
  const old = addCard("甲").cardId;
  await cards.reviewCraftCard(old, "verify");
  provider.model = "another";
  const fresh = addCard("乙").cardId;
  await cards.reviewCraftCard(fresh, "verify");
  // The card is verified all the same; only its vector is withheld, because the index already
  // holds those of `embedder`.
  expect(cards.getCraftCardRow(fresh)).toMatchObject({ claimModel: null });
  expect(logged.at(-1)).toMatchObject({ prevailingModel: "embedder", resolvedModel: "another" });

  // A rebuild may change the model, so both cards end up with vectors that can be compared.
  expect(await cards.reindexAllCards()).toBe(2);
  for (const cardId of [old, fresh]) expect(cards.getCraftCardRow(cardId)).toMatchObject({ claimModel: "another" });

  // An answer of the wrong shape and a call that throws both come out as no embedding, so callers
  // need no error handling of their own.
  provider.embed = async () => [[1, 2, 3]];
  expect(await cards.embedClaimCondensed("丙")).toEqual({ vector: null, modelId: null });
  provider.embed = async () => {
    throw new Error("out of order");
  };
  expect(await cards.embedClaimCondensed("丙")).toEqual({ vector: null, modelId: null });
});

it("finds the teachings of a material, and asks for another look at those that its text no longer says", () => {
  const { cards, addCard } = library;
  const other = "mat-00000000000b";
  const mixed = addCard("甲", { teachings: [teachingOf("一"), teachingOf("二", other)] });
  // Its text names the material without being taught by it.
  const named = addCard("乙", { teachings: [{ ...teachingOf("三"), note: `见 ${other}` }] });
  expect(cards.listCraftTeachingIdsByMaterial(other)).toEqual([teachingOf("二", other).teachingId]);
  const marks = (text?: string) => {
    cards.markCraftTeachingsStaleByMaterial(other, text);
    return cards.getCraftCard(mixed.cardId)?.teachings.map(({ stale }) => stale);
  };
  // The calls run from left to right, each on the flags left by the one before. Without a text 二
  // turns stale, a text containing it clears the flag, and one lacking it sets it again. 一 belongs
  // to another material and never changes.
  expect([marks(), marks("一、 二、三"), marks("一、三")]).toEqual([
    [false, true],
    [false, false],
    [false, true],
  ]);
  expect(cards.getCraftCard(named.cardId)).toEqual(named);
});

it("lists the cards that are asked for, and passes over damaged ones", async () => {
  const { cards, database, addCard } = library;
  const other = "mat-00000000000b";
  const named = (title: string, changes: Partial<CraftCard> = {}) => addCard(title, { title, ...changes });
  named("甲", { confidence: 0.9, tags: ["节奏", "打斗"], updatedAt: "2031-01-03" });
  named("乙", { confidence: 0.2, tags: [], createdAt: "2031-01-09", status: "rejected", rejectReason: "空话" });
  named("丙", { confidence: 0.9, tags: ["对白"], updatedAt: "2031-01-04", termId: "term-ffffffff", category: "fubi" });
  named("丁", {
    confidence: 0.5,
    teachings: [teachingOf("一", other), { ...teachingOf("二"), stale: true }, teachingOf("三", other)],
  });
  // Each of these spoils a row in its own way: an unknown category, JSON that does not parse, or
  // JSON of the wrong shape.
  const damages = [
    "category = 'gone'",
    "claim_json = '{'",
    "claim_json = '{}'",
    "tags_json = '\"a\"'",
    "teachings_json = '{}'",
    "teachings_json = '['",
  ];
  // The spoilt rows stay in the table, so the listings below also prove that they are skipped
  // rather than making the query throw.
  for (const damage of damages) {
    const { cardId } = named("坏");
    database.getDb().prepare(`UPDATE tessary_craft_card SET ${damage} WHERE card_id = ?`).run(cardId);
    expect(cards.getCraftCard(cardId)).toBeNull();
  }

  const titles = async (query?: Parameters<typeof cards.listCraftCards>[0]) =>
    (await cards.listCraftCards(query)).map(({ title }) => title).join("");
  // The least confident come first: 0.2, 0.5, then the two at 0.9, of which 丙 was updated a day
  // after 甲.
  expect(await titles()).toBe("乙丁丙甲");
  expect(await titles({ sort: "updated-desc" })).toMatch(/^丙甲/);
  expect(await titles({ sort: "created-desc" })).toMatch(/^乙/);
  // One matching tag is enough, as neither card has both. Different filters must hold together,
  // though: 丙 has the term asked for below but is not verified, so nothing is listed.
  expect(await titles({ tags: ["打斗", "对白"] })).toBe("丙甲");
  expect(await titles({ status: "pending_review", category: "fubi" })).toBe("丙");
  expect(await titles({ termId: "term-ffffffff", status: "verified" })).toBe("");
  const [taught] = await cards.listCraftCards({ materialId: other });
  // Three teachings from two materials: the ids are listed once each, in the order in which they
  // first appear.
  expect(taught).toMatchObject({
    title: "丁",
    termName: "同类场景变奏",
    teachingCount: 3,
    staleTeachingCount: 1,
    materialIds: [other, "mat-000000000001"],
  });
  expect((await cards.listCraftCards({ category: "fubi" }))[0]).toMatchObject({ termName: null });
});

it("shows agents a card once it is verified, as it stands now", async () => {
  const { cards, terms, database, addCard } = library;
  const models = { resolveEmbeddingModel: () => undefined, resolveRerankModel: () => undefined };
  const [, queryCraft] = queryCraftTool({
    database,
    models: { ...models, resolveModelToCall: async (model) => model as ResolvedModel },
    craftReaders: {
      getCraftCard: cards.getCraftCard,
      getCraftTerm: terms.getCraftTerm,
      getMaterialRow: () => ({ name: "写作课" }),
      lookupMaterialChunkSpans: () => new Map(),
    },
    log: createRecordedLog().log,
  });
  const find = async (query: string) => {
    const params = { query };
    return (await queryCraft({ params, projectDir: "", sessionId: "", abort: new AbortController().signal })).output;
  };

  const { cardId } = addCard("雨夜里先压后扬", { title: "雨夜" });
  // Shares the words of the query but is never reviewed, so it must stay out of the answer even
  // after the other card is found.
  addCard("雨夜里一直压着", { title: "未审" });
  expect(await find("雨夜里")).toContain("未找到");
  await cards.reviewCraftCard(cardId, "verify");
  const found = await find("雨夜里");
  expect(found).toContain("结构打法·同类场景变奏");
  expect(found).toContain("写作课");
  expect(found).not.toContain("未审");
});
