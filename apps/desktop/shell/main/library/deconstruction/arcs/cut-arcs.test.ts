/*
 * Gives the cutting of arcs made-up chapter sizes, volumes and labels, and checks where arcs begin
 * and what the audit reports. `cut` reduces a result to the first chapters of its arcs, so most
 * cases read as a list of sizes and a list of starts. The cases go from volumes to labels to size,
 * then random books test what must hold for each cut, and the last test takes the choice of a
 * split position by itself.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { labelsOf } from "../../../../../../../tests/support/deconstruction-products";
import { pickArcSplitPosition, segmentDeconArcs } from "./cut-arcs";

const labelsWith = (confidences: Record<number, number>, isCandidate = true) =>
  new Map(
    Object.entries(confidences).map(([chapter, confidence]) => [
      Number(chapter),
      labelsOf({ arcBoundary: { isCandidate, confidence } }),
    ]),
  );
/** Each volume by its first chapter. */
function chaptersWith(count: number, volumes: Record<number, string> = {}) {
  // A volume lasts until the next one is named; chapters before the first have none.
  let volume: string | null = null;
  return Array.from({ length: count }, (_, index) => {
    volume = volumes[index] ?? volume;
    return { index, volume, volumeTitle: volume && "风起" };
  });
}

/** The first chapters of the arcs, and what the audit says. */
const cut = (sizes: readonly number[], volumes: Record<number, string> = {}, labels = labelsWith({})) => {
  const { arcs, audit } = segmentDeconArcs(chaptersWith(sizes.length, volumes), sizes, labels);
  return { starts: arcs.map(({ fromChapter }) => fromChapter), arcs, audit };
};
const even = (count: number, size: number) => Array.from({ length: count }, () => size);

describe("a book is cut", () => {
  test("at its volumes, whatever the labels say", () => {
    const volumes = { 0: "第一卷", 40: "卷二", 90: "下部" };
    // The label at 20 counts as a candidate but makes no cut. The two boundaries used are 40 and
    // 90, as the start of the book is not one.
    const { starts, arcs, audit } = cut(even(120, 1000), volumes, labelsWith({ 20: 0.9 }));
    expect(starts).toEqual([0, 40, 90]);
    expect(arcs.map(({ title }) => title)).toEqual(["第一卷 风起", "卷二 风起", "下部 风起"]);
    expect(arcs[1]).toMatchObject({ toChapter: 89, chapterCount: 50, charCount: 50_000, origin: "volume" });
    expect(audit).toMatchObject({ source: "volume", candidatesTotal: 1, candidatesUsed: 2 });
    expect(audit.volumeBoundaries).toHaveLength(2);
    // A lone 正文 from chapter 1 on does not count as a division into volumes, so here the label at
    // 60 decides.
    expect(cut(even(120, 1000), { 1: "正文" }, labelsWith({ 60: 0.9 })).starts).toEqual([0, 60]);
  });

  test("where the labels see a new story begin", () => {
    // Chapter 0 begins an arc anyway, 0.59 is too weak, 11 comes right after the cut at 10, and 99
    // lies beyond the 20 chapters. That leaves 10 and 12.
    const labels = labelsWith({ 0: 0.9, 3: 0.59, 10: 0.9, 11: 0.9, 12: 0.7, 99: 1 });
    const { starts, audit } = cut(even(20, 45_000), {}, labels);
    // Not the whole list: ten chapters of 45,000 are too much for one arc, so splitting adds
    // further starts.
    expect(starts).toEqual(expect.arrayContaining([0, 10, 12]));
    expect(starts).not.toContain(11);
    expect(audit).toMatchObject({ source: "boundary", candidatesTotal: 4, candidatesUsed: 2 });
    expect(cut(even(4, 10_000), {}, labelsWith({ 2: 1 }, false)).audit).toMatchObject({
      source: "single",
      candidatesTotal: 0,
    });
  });

  test("into arcs of a good size", () => {
    const boundaries = (...chapters: number[]) => labelsWith(Object.fromEntries(chapters.map((at) => [at, 0.9])));
    // The labels would give arcs of 20,000, 50,000 and 10,000. Both small ones are merged into the
    // middle one, which makes 80,000.
    const merged = cut([20_000, 0, 50_000, 0, 10_000], {}, boundaries(2, 4));
    expect([merged.starts, merged.audit.arcsMerged]).toEqual([[0], 2]);
    // 30,000 is enough for an arc to stand alone, and 100,000 in the next case is not yet too
    // much. A single chapter stays whole at any size.
    expect(cut([30_000, 0, 30_000], {}, boundaries(2)).starts).toEqual([0, 2]);
    expect(cut([50_000, 50_000]).starts).toEqual([0]);
    expect(cut([250_000]).starts).toEqual([0]);
    // 0.4 is too weak to begin an arc but good enough to choose where a long one is split. The cut
    // at 1 leaves 140,000, which is split again at 2.
    const split = cut([10_000, 70_000, 70_000], {}, labelsWith({ 1: 0.4 }));
    expect([split.starts, split.audit.arcsSplit, split.arcs[2]?.origin]).toEqual([[0, 1, 2], 2, "single"]);
  });

  test("without losing a chapter", () => {
    // Volumes may be missing or return out of order, and chapters may be empty, so the cut cannot
    // count on a tidy book.
    const chapter = fc.record({
      size: fc.integer({ min: 0, max: 120_000 }),
      volume: fc.constantFrom(null, "第二卷", "第三卷"),
      confidence: fc.constantFrom(undefined, undefined, 0.2, 0.4, 0.8),
    });
    fc.assert(
      fc.property(fc.array(chapter, { minLength: 1, maxLength: 60 }), (book) => {
        const labels = Object.fromEntries(
          book.flatMap(({ confidence }, index) => (confidence === undefined ? [] : [[index, confidence]])),
        );
        const chapters = book.map(({ volume }, index) => ({ index, volume, volumeTitle: null }));
        const sizes = book.map(({ size }) => size);
        const { arcs } = segmentDeconArcs(chapters, sizes, labelsWith(labels));
        let next = 0;
        for (const { fromChapter, toChapter, chapterCount, charCount } of arcs) {
          // Each arc begins where the one before ended: from chapter 3 with 4 chapters it must
          // reach to 6.
          expect([fromChapter, toChapter]).toEqual([next, next + chapterCount - 1]);
          next += chapterCount;
          expect(charCount).toBe(sizes.slice(fromChapter, next).reduce((sum, size) => sum + size, 0));
          // Only an arc of one chapter may be longer, since there is no place to split it.
          expect(chapterCount === 1 || charCount <= 100_000).toBe(true);
        }
        expect(next).toBe(book.length);
      }),
    );
  });
});

test("an arc is split near its middle, the earlier of two equal places first", () => {
  const sizes = [0, 10, 20, 20, 10, 0];
  // Cutting at 3 puts 10 + 20 on one side and 20 + 10 on the other, the exact middle.
  expect(pickArcSplitPosition({ from: 1, to: 5 }, sizes, [])).toBe(3);
  expect(pickArcSplitPosition({ from: 2, to: 5 }, sizes, [])).toBe(3);
  const candidate = (position: number, confidence: number) => ({ position, confidence });
  // A candidate goes before the exact middle. Cuts at 2 and 4 give 10 and 50 or 50 and 10, equally
  // far off, so the earlier one is taken.
  expect(pickArcSplitPosition({ from: 1, to: 5 }, sizes, [candidate(2, 0.3), candidate(4, 0.3)])).toBe(2);
  // None of these serves: 1 and 5 are the ends of the range, however high their confidence, and
  // 0.29 falls just short of the 0.3 accepted above. The choice falls back to the middle.
  expect(pickArcSplitPosition({ from: 1, to: 5 }, sizes, [candidate(1, 1), candidate(4, 0.29), candidate(5, 1)])).toBe(
    3,
  );
});
