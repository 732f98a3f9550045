/*
 * Holds the word diff to worked examples and to a second, slower diff written out below. The
 * examples pin down how a line is split and how neighbouring Han runs are refined. Random short
 * texts then go through `diffTokens` and `plainDiff`, and the two must agree entry by entry, so
 * the choice between equally long answers is tested too.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { diffLineWords, diffTokens, type TokenDiff, tokenize } from "./word-diff";

const SIGNS = { equal: "=", remove: "-", add: "+" };

/**
 * Puts each entry in one string, such as "-cat"; the token's class is dropped, so only the first
 * test checks classes.
 */
function signed(diff: TokenDiff[]): string[] {
  return diff.map(({ kind, token }) => SIGNS[kind] + token.text);
}

describe("the word diff", () => {
  test("takes Han runs, words and blanks whole, everything else by the character", () => {
    expect(tokenize("他说：Ok2 \u3000😀はé").map(({ text, class: kind }) => `${kind} ${text}`)).toEqual([
      "cjk 他说",
      "punct ：",
      "word Ok2",
      "space  \u3000",
      "punct 😀",
      "other は",
      "other é",
    ]);
  });

  test.each([
    ["他走进了房间。", "他跑进了房间。", ["=他", "-走", "+跑", "=进了房间", "=。"]],
    ["The cat sat", "The dog sat", ["=The", "= ", "-cat", "+dog", "= ", "=sat"]],
    // The full stop between them keeps the two runs apart.
    ["雨停了。", "雨下了！", ["-雨停了", "-。", "+雨下了", "+！"]],
    ["", "新", ["+新"]],
    ["旧", "", ["-旧"]],
  ])("%j → %j", (before, after, expected) => {
    expect(signed(diffLineWords(before, after))).toEqual(expected);
  });

  test("leaves runs of more than 256 units whole", () => {
    // 299 characters and one more make 300 units, over the limit of 256, so the 299 that both runs
    // share are not looked for.
    const run = "字".repeat(299);
    expect(signed(diffLineWords(`${run}甲`, `${run}乙`))).toEqual([`-${run}甲`, `+${run}乙`]);
  });

  test("keeps as much as the plain table does, the removal first", () => {
    // Five characters in at most twelve places repeat often, which brings up many ties between
    // removing and adding.
    const text = fc.string({ unit: fc.constantFrom(..."ab.!?"), maxLength: 12 });
    fc.assert(
      fc.property(text, text, (before, after) => {
        const [old, fresh] = [tokenize(before), tokenize(after)];
        expect(signed(diffTokens(old, fresh))).toEqual(
          plainDiff(
            old.map(({ text }) => text),
            fresh.map(({ text }) => text),
          ),
        );
      }),
    );
  });
});

/**
 * At a tie `>=` takes the removal: [a, b] against [b, a] keeps one token either way and gives -a,
 * =b, +a.
 */
function plainDiff(old: string[], fresh: string[]): string[] {
  const [a, b] = [old[0], fresh[0]];
  if (a === undefined) return fresh.map((text) => `+${text}`);
  if (b === undefined) return old.map((text) => `-${text}`);
  if (a === b) return [`=${a}`, ...plainDiff(old.slice(1), fresh.slice(1))];
  return common(old.slice(1), fresh) >= common(old, fresh.slice(1))
    ? [`-${a}`, ...plainDiff(old.slice(1), fresh)]
    : [`+${b}`, ...plainDiff(old, fresh.slice(1))];
}

function common(old: string[], fresh: string[]): number {
  // Each cell holds the common length of both ends from i and j on. The extra row and column of
  // zeros are the empty ends that the backward loops start from.
  const lengths = Array.from({ length: old.length + 1 }, () => new Array<number>(fresh.length + 1).fill(0));
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = fresh.length - 1; j >= 0; j--) {
      lengths[i]![j] =
        old[i] === fresh[j] ? lengths[i + 1]![j + 1]! + 1 : Math.max(lengths[i + 1]![j]!, lengths[i]![j + 1]!);
    }
  }
  return lengths[0]![0]!;
}
