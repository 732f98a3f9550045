/*
 * Checks three rules of card editing without rendering anything: which typed text becomes a patch,
 * how overlapping saves of tags build on each other, and which terms are offered. The tag test
 * answers each save by hand, so it decides the order of the answers.
 */
import type { CraftCard, CraftTerm } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { changeByText } from "./claim-draft";
import { createTagChanges } from "./tag-changes";
import { termGroups } from "./term-groups";

const card = {
  title: "先抑后扬",
  claim: { condensed: "压到难受为止", points: ["一", "二"], scenarios: [], counterexamples: [] },
} as unknown as CraftCard;

it.each([
  ["title", " 先扬后抑 ", { title: "先扬后抑" }],
  ["title", "先抑后扬 ", undefined],
  ["title", " ", undefined],
  ["condensed", "", undefined],
  ["points", "一\n\n 二 ", undefined],
  ["points", "一\n三", { claim: { points: ["一", "三"] } }],
  ["points", " \n", { claim: { points: [] } }],
] as const)("%s typed as %j sends %j", (field, text, patch) => {
  expect(changeByText(card, field, text)).toEqual(patch);
});

it("loses no tag to a refused save, whatever the order of the answers", async () => {
  const sent: { tags: string[]; answer: (isStored: boolean) => void }[] = [];
  const changes = createTagChanges((tags) => new Promise((answer) => sent.push({ tags, answer })));
  const first = changes.add(["甲"], "乙");
  const second = changes.add(["甲"], "丙");
  // Neither of these two sends: 丙 is already in the list under way, and 丁 is not there to be
  // removed.
  void changes.add(["甲"], "丙");
  void changes.remove(["甲"], "丁");
  expect(sent.map(({ tags }) => tags)).toEqual([
    ["甲", "乙"],
    ["甲", "乙", "丙"],
  ]);

  // The first save is refused, but the second already carries 乙, so the list to build on stays.
  sent[0]?.answer(false);
  await first;
  const third = changes.remove(["甲"], "甲");
  expect(sent[2]?.tags).toEqual(["乙", "丙"]);
  sent[1]?.answer(true);
  // The last save is refused while it is still the newest, so the list falls back to the one it
  // was built on.
  sent[2]?.answer(false);
  await Promise.all([second, third]);

  // Nothing is under way now, so the stored list passed in is the base.
  void changes.add(["甲", "乙", "丙"], "丁");
  expect(sent[3]?.tags).toEqual(["甲", "乙", "丙", "丁"]);
});

it("offers active terms, and the card's own last when it is none of them", () => {
  const term = (termId: string, category: string, status = "active") =>
    ({ termId, category, status }) as unknown as CraftTerm;
  const terms = [term("a", "fubi"), term("b", "fubi", "pending"), term("c", "qingxu"), term("d", "fubi", "merged")];
  const shown = (own: string) =>
    termGroups(terms, own).map((group) => group.terms.map(({ termId }) => termId).join(""));
  // Each string is one group. The pending "b" appears only as the card's own term, and the merged
  // "d" in neither case.
  expect(shown("a")).toEqual(["a", "c"]);
  expect(shown("b")).toEqual(["a", "c", "b"]);
});
