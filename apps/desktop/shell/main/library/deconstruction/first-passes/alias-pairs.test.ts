/*
 * Checks which pairs of names are merged outright, which are put to a model and which are left
 * alone. Fixed examples show the rules one by one, and random books are then compared with a plain
 * pairwise version of the same rules. Pairs are written as "a=b" in the order of the sorted names,
 * so observations have to be sorted before they are passed in.
 */
import type { DeconEntityType } from "@tessary/shared-contracts";
import fc from "fast-check";
import { expect, test } from "vitest";
import { clusterDeconAliasCandidates } from "./alias-pairs";
import { type EntityObservation, majorityDeconObservationType } from "./entity-observations";
import { isDeconEditDistanceAtMostOne } from "./similar-names";

/**
 * One mention per chapter makes the number of chapters equal to the number of mentions, which the
 * pairwise version below relies on.
 */
const observed = (name: string, type: DeconEntityType, chapters: readonly number[]): EntityObservation => ({
  name,
  chapters: new Map(chapters.map((chapter) => [chapter, 1])),
  typeVotes: new Map([[type, 1]]),
});

const span = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => from + at);
const pairsOf = (pairs: readonly { a: string; b: string }[]) => pairs.map(({ a, b }) => `${a}=${b}`);

test("merges what is clear, asks about what is not, and leaves names of different kinds alone", async () => {
  const { autoPairs, pendingAdjudication } = await clusterDeconAliasCandidates(
    [
      observed("赵灵儿", "person", span(0, 9)),
      observed("灵儿", "person", [9, 20, 21]),
      // Mostly there when the longer name is: probably two people.
      observed("柳青青", "person", [30, 31, 32, 33]),
      observed("青青", "person", [31, 32, 33, 40]),
      observed("张三", "person", [50]),
      observed("张四", "person", [51]),
      observed("张五", "place", [52]),
      observed("萧", "person", [60]),
      observed("萧炎", "person", [61]),
      // Nothing in common but their chapters.
      observed("掌门", "person", [70, 71]),
      observed("穆寒", "person", [70, 71, 72]),
    ].sort((a, b) => (a.name < b.name ? -1 : 1)),
  );
  expect(pairsOf(autoPairs)).toEqual(["灵儿=赵灵儿"]);
  // 青青 meets 柳青青 in 3 of its 4 chapters, so the two are asked about, whereas 灵儿 meets 赵灵儿 just
  // once and is merged. 萧 is too short to count as contained, but is one edit away. 掌门 sorts
  // before 柳青青 and still comes last, as unlike names wait until the similar ones are done.
  expect(pairsOf(pendingAdjudication)).toEqual(["张三=张四", "柳青青=青青", "萧=萧炎", "掌门=穆寒"]);
  expect(pendingAdjudication.map(({ pairId }) => pairId)).toEqual(["0", "1", "2", "3"]);
});

test("asks about the names of leads first, and of these about those that share a character", async () => {
  // These names are one edit apart, so they fill the front of the list with similar pairs. With
  // the leads they also make many unlike pairs of two mentions, far more than the 20 that may be
  // asked about.
  const extras = Array.from({ length: 30 }, (_, at) =>
    observed(`${String.fromCharCode(0x5000 + at)}兵`, "person", [1, 2]),
  );
  const leads = [observed("陆清商", "person", span(0, 99)), observed("陆姑娘", "person", span(20, 60))];
  const others = [observed("穆寒", "person", span(0, 50)), observed("掌门", "person", span(0, 50))];
  const byName = [...extras, ...leads, ...others].sort((a, b) => (a.name < b.name ? -1 : 1));
  const { pendingAdjudication } = await clusterDeconAliasCandidates(byName);
  const unlike = pairsOf(pendingAdjudication).slice(-20);
  // A shared character outranks mentions: 陆姑娘=陆清商 has 41, 掌门=穆寒 has 51. Other pairs also have 51,
  // and there the order of names decides.
  expect(unlike.slice(0, 2)).toEqual(["陆姑娘=陆清商", "掌门=穆寒"]);
});

const observation = fc.record({
  name: fc.string({ unit: fc.constantFrom("甲", "乙", "丙"), minLength: 1, maxLength: 5 }),
  type: fc.constantFrom<DeconEntityType>("person", "place"),
  chapters: fc.uniqueArray(fc.nat(7), { minLength: 1 }),
});

test("finds the same pairs as a comparison of every name with every other", async () => {
  const books = fc.uniqueArray(observation, { selector: ({ name }) => name, maxLength: 25 });
  await fc.assert(
    fc.asyncProperty(books, async (entities) => {
      const observations = entities
        .map(({ name, type, chapters }) => observed(name, type, chapters))
        .sort((a, b) => (a.name < b.name ? -1 : 1));
      const { autoPairs, pendingAdjudication } = await clusterDeconAliasCandidates(observations);
      const expected = comparedOneByOne(observations);
      expect(pairsOf(autoPairs)).toEqual(expected.merged);
      expect(pairsOf(pendingAdjudication)).toEqual(expected.asked);
    }),
  );
});

function comparedOneByOne(observations: readonly EntityObservation[]) {
  const merged: string[] = [];
  const asked: string[] = [];
  const unlike: { pair: string; shares: boolean; mentions: number }[] = [];
  for (const [at, a] of observations.entries()) {
    for (const b of observations.slice(at + 1)) {
      if (majorityDeconObservationType(a) !== majorityDeconObservationType(b)) continue;
      const pair = `${a.name}=${b.name}`;
      const together = [...a.chapters.keys()].filter((chapter) => b.chapters.has(chapter)).length;
      const rarer = Math.min(a.chapters.size, b.chapters.size);
      // Names are unique here, so two of equal length cannot contain one another and their order
      // does not matter.
      const [shorter, longer] = a.name.length < b.name.length ? [a.name, b.name] : [b.name, a.name];
      const isContained = shorter.length >= 2 && longer.includes(shorter);
      if (isContained || isDeconEditDistanceAtMostOne(a.name, b.name)) {
        const isOftenTogether = together >= 2 && together / rarer >= 0.5;
        (isContained && !isOftenTogether ? merged : asked).push(pair);
      } else if (rarer >= 2 && together >= 1) {
        unlike.push({ pair, shares: [...a.name].some((it) => b.name.includes(it)), mentions: rarer });
      }
    }
  }
  // The sort is stable, so ties keep the order in which the loops found them, by first name and
  // then by second, as the code under test sorts them explicitly.
  const ranked = unlike.sort((a, b) => Number(b.shares) - Number(a.shares) || b.mentions - a.mentions);
  return { merged, asked: [...asked, ...ranked.slice(0, 20).map(({ pair }) => pair)] };
}

test.each([
  ["张三", "张三", true],
  ["张三", "张四", true],
  ["萧", "萧炎", true],
  ["柳青", "柳小青", true],
  ["小柳青", "柳青", true],
  ["张三", "三张", false],
  ["张三丰", "李三峰", false],
  ["柳", "柳青青", false],
])("%s and %s are one edit apart: %s", (a, b, isClose) => {
  // Asked both ways round, since the answer must not depend on which name is longer. Swapping two
  // characters counts as two edits.
  expect([isDeconEditDistanceAtMostOne(a, b), isDeconEditDistanceAtMostOne(b, a)]).toEqual([isClose, isClose]);
});
