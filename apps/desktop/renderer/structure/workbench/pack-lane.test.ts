/*
 * Checks the estimated chip heights and the packing of a lane, first with numbers worked out by
 * hand, then with random lanes. The property test recomputes for each chip which tops were free,
 * using only the chips read before it, so it does not lean on the packer's own column stacks.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { chipHeightFromContent, estimateChipHeight, type PackingChip, packLaneChips } from "./pack-lane";

it("estimates a chip by the lines of its title, and never draws it lower than its number", () => {
  const title = "雾港没有钟的那一夜灯灭了三"; // 13 characters
  // At one chapter wide the 13 characters need three lines: 3 × 16.848 + 6 = 56.544, rounded up to
  // 57. One line would give 23, so the minimum of 26 holds.
  expect([title, "", "Fog harbour"].map((text) => estimateChipHeight(text, 1))).toEqual([57, 26, 26]);
  expect(estimateChipHeight(title, 4)).toBe(40);
  expect([17, 34, Number.NaN].map((height) => chipHeightFromContent(height))).toEqual([26, 40, 26]);
});

const chip = (
  nodeId: string,
  colStart: number,
  colEnd: number,
  measuredHeight: number,
  readIndex = 0,
): PackingChip => ({
  nodeId,
  colStart,
  colEnd,
  title: nodeId,
  readIndex,
  measuredHeight,
});

it("puts each chip into the first gap that is free over all its chapters", () => {
  const chips = [chip("A", 1, 1, 26, 0), chip("B", 2, 2, 57, 1), chip("C", 1, 2, 26, 2), chip("D", 1, 1, 26, 3)];
  const { byNode, laneHeight } = packLaneChips(chips.toReversed());
  // C spans both chapters, so it must clear B: 57 + 2 + 2.4 = 61.4. D comes later yet fits between
  // A and C, since 28 + 26 + 2 = 56 is not beyond C's top at 59.
  expect([..."ABCD"].map((id) => byNode.get(id)?.y)).toEqual([2.4, 2.4, 61.4, 30.4]);
  expect(laneHeight).toBe(89.8);
  expect(packLaneChips([]).laneHeight).toBe(40);
});

it("never lets two chips of a chapter come nearer than two pixels, and leaves no gap that a chip would have fitted", () => {
  const span = fc.record({ start: fc.nat(5), length: fc.nat(3), height: fc.integer({ min: 26, max: 90 }) });
  fc.assert(
    fc.property(fc.array(span, { maxLength: 25 }), (spans) => {
      const chips = spans.map(({ start, length, height }, at) => chip(`${at}`, start, start + length, height, at));
      const { byNode } = packLaneChips(chips);
      const placed = chips.map((each) => ({ ...each, top: byNode.get(each.nodeId)?.y ?? -1 }));
      for (const [at, one] of placed.entries()) {
        const before = placed
          .slice(0, at)
          .filter((other) => other.colStart <= one.colEnd && one.colStart <= other.colEnd);
        const isFree = (top: number) =>
          before.every((other) => {
            const [height, otherHeight] = [one.measuredHeight ?? 0, other.measuredHeight ?? 0];
            // Tops are rounded to hundredths of a pixel, so the gap of 2 is tested as 1.99.
            return top + height + 1.99 <= other.top || other.top + otherHeight + 1.99 <= top;
          });
        expect(isFree(one.top)).toBe(true);
        // The first free gap can begin only at the lane's top or two pixels below an earlier chip,
        // so these candidates suffice.
        const higher = [2.4, ...before.map((other) => other.top + (other.measuredHeight ?? 0) + 2)];
        expect(higher.filter((top) => top < one.top - 0.01).some(isFree)).toBe(false);
      }
    }),
  );
});
