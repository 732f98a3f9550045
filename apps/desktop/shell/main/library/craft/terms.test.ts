/*
 * Runs the term store against a library that is opened afresh for each test and closed after it.
 * Terms get in through `propose`, which takes the same way as a model's proposal, and the tests
 * then read back what listing, approving, merging and following terms make of them. Several tests
 * depend on the order of their steps, since a later call meets the state an earlier one has left.
 */
import { CRAFT_TERM_SEEDS, type CraftTerm } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type CraftLibrary, openCraftLibrary } from "../../../../../../tests/support/craft-library";
import { proposedCraftTermId } from "./terms";

let library: CraftLibrary;
beforeEach(() => {
  library = openCraftLibrary();
});
afterEach(() => library.close());

function propose(name: string, changes: Partial<CraftTerm> = {}): CraftTerm {
  // The id follows from the category that is really used. `changes` is spread last below, so a
  // test can still force an id or status of its own.
  const category = changes.category ?? "fubi";
  const termId = proposedCraftTermId(category, name);
  return library.terms.landProposedTerm({
    termId,
    category,
    name,
    status: "pending",
    mergedInto: null,
    note: null,
    ...changes,
  });
}

it("begins with the known terms, but plants none of them twice", () => {
  const { terms, database } = library;
  const listed = terms.listCraftTerms();
  expect(listed.map(({ category, name }) => ({ category, name }))).toEqual([
    { category: "jiegoudafa", name: "同类场景变奏" },
    { category: "jiegoudafa", name: "固定调度模式" },
    { category: "qidaigan", name: "节奏调剂子型" },
    { category: "renshe", name: "人物对照组" },
    { category: "renshe", name: "角色声纹" },
  ]);
  for (const { termId, category, name } of listed) expect(termId).toBe(proposedCraftTermId(category, name));

  // Seeding looks only for the name of the first seed. As that one is kept here, the deleted ones
  // do not come back and the list stays at one.
  database.getDb().prepare("DELETE FROM tessary_craft_term WHERE name <> ?").run(CRAFT_TERM_SEEDS[0]?.name);
  expect(terms.listCraftTerms()).toHaveLength(1);
  expect(terms.listCraftTerms({ category: "jiegoudafa", status: "pending" })).toEqual([]);
});

it("lands a proposal on the term that exists by then, wherever that has gone", () => {
  const { terms } = library;
  const first = propose("草蛇灰线");
  // The second proposal is not stored: the answer is the first term, without the new note.
  expect(propose("草蛇灰线", { note: "another run" })).toEqual(first);
  expect(() => terms.insertCraftTerm(first)).toThrow(/UNIQUE/);
  const [target] = terms.listCraftTerms();
  terms.mergeCraftTerm(first.termId, target?.termId ?? "");
  expect(propose("草蛇灰线")).toEqual(target);
});

it("approves what is pending, once", () => {
  const { terms } = library;
  const { termId } = propose("草蛇灰线");
  expect(terms.approveCraftTerm(termId)).toMatchObject({ ok: true, term: { termId, status: "active" } });
  // The answer above is put together from the row as it was before the update, so the stored
  // status is read separately.
  expect(terms.getCraftTerm(termId)).toMatchObject({ status: "active" });
  expect(terms.approveCraftTerm(termId)).toEqual({ ok: false, error: "invalid-state" });
  expect(terms.approveCraftTerm("term-ffffffff")).toEqual({ ok: false, error: "not-found" });
});

it("moves the cards of a merged term, with what the search knows of them", async () => {
  const { terms, cards, addCard, entryOf } = library;
  const { cardId, termId } = addCard();
  const waiting = addCard("又一张");
  // Only this card is verified. The other has no search entry, and the merge must move it without
  // giving it one.
  await cards.reviewCraftCard(cardId, "verify");
  const target = propose("草蛇灰线");
  expect(terms.mergeCraftTerm(termId, target.termId)).toMatchObject({
    ok: true,
    term: { termId, status: "merged", mergedInto: target.termId },
    movedCardCount: 2,
  });
  expect(entryOf(cardId)).toMatchObject({ type: "fubi", source: "草蛇灰线" });
  expect(entryOf(waiting.cardId)).toBeUndefined();
  expect(cards.getCraftCard(waiting.cardId)).toEqual({ ...waiting, termId: target.termId, category: "fubi" });

  const [live] = terms.listCraftTerms({ category: "renshe" });
  // The checks run in a fixed order: equal ids first, then whether both terms exist, then whether
  // either is already merged. The last two rows have a merged term as target and as source.
  const refusals: [string, string | undefined, string][] = [
    [target.termId, target.termId, "invalid-input"],
    [target.termId, "term-ffffffff", "not-found"],
    ["term-ffffffff", target.termId, "not-found"],
    [target.termId, termId, "invalid-state"],
    [termId, live?.termId, "invalid-state"],
  ];
  for (const [from, into = "", error] of refusals) {
    expect(terms.mergeCraftTerm(from, into)).toEqual({ ok: false, error });
  }
});

it("follows merged terms to the living one, but neither for ever nor into nothing", () => {
  const { terms } = library;
  const idOf = (at: number) => `term-${at.toString(16).padStart(8, "0")}`;
  // Terms `from` to `to - 1` each point to the next, and the last one points to `end`.
  const chain = (from: number, to: number, end: number) => {
    for (let at = from; at < to; at++) {
      const mergedInto = idOf(at + 1 < to ? at + 1 : end);
      propose(`${at}`, { termId: idOf(at), status: "merged", mergedInto });
    }
  };
  propose("终", { termId: idOf(20) });
  // Terms 0 to 16 lead to 20. From 1 that takes 16 steps, just as many as are allowed; from 0 it
  // would take 17, so the search stops at term 16, still merged.
  chain(0, 17, 20);
  expect(terms.resolveTermTombstone(idOf(1))?.name).toBe("终");
  expect(terms.resolveTermTombstone(idOf(0))).toMatchObject({ name: "16", status: "merged" });
  // A ring, 30 to 31 to 32 and back to 30, where the search meets a term it has visited and stops.
  chain(30, 33, 30);
  expect(terms.resolveTermTombstone(idOf(30))).toMatchObject({ status: "merged" });
  // Term 41 points to 99, which was never stored.
  chain(40, 42, 99);
  expect(terms.resolveTermTombstone(idOf(40))).toBeNull();
});
