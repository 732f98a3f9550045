/*
 * Checks that names are refused by the first rule they break, and that sanitising gives names
 * which break none.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { assertSafeDiskName, findDiskNameViolation, sanitizeDiskName } from "./disk-names";

// "nul.a:b" breaks two rules and reports the device name, which is looked for first. The length
// limit is inclusive: 80 passes, 81 does not.
test.each([
  ["CON.txt", "reserved"],
  ["con.tar.gz", "reserved"],
  ["nul.a:b", "reserved"],
  ["雨夜:归来", "illegal-char"],
  ["雨夜.", "trailing-dot-space"],
  ["雨\t夜", "control-char"],
  ["夜".repeat(81), "too-long"],
  ["夜".repeat(80), undefined],
  ["icon", undefined],
  ["com0", undefined],
  ["", undefined],
])("%j breaks the rule %s", (name, violation) => {
  expect(findDiskNameViolation(name)).toBe(violation);
});

test("a refusal names the name, the rule and its code", () => {
  expect(() => assertSafeDiskName("夜.")).toThrow(
    "不能使用名称「夜.」：名称不能以点号或空格结尾（trailing-dot-space）",
  );
});

// In the last row the cut at 80 units would halve the emoji, so its first half goes as well and 79
// remain.
test.each([
  ["a/b?c", "a-b-c"],
  ["...", ""],
  ["CON", "CON-doc"],
  ["CON.x", "CON-doc.x"],
  [`${"夜".repeat(79)}😀`, "夜".repeat(79)],
])("%j is stored as %j", (name, stored) => {
  expect(sanitizeDiskName(name)).toBe(stored);
});

test("whatever comes in, a sanitised name breaks no rule and stays as it is", () => {
  // Few units, many of them troublesome, make device names and trailing dots frequent. With limits
  // below the seven characters of "CON-doc" the suffix gets cut off again: at 3, "CON" ends as
  // "CO-".
  const awkwardText = fc.string({
    unit: fc.constantFrom("c", "o", "n", "CON", "lpt1", ".", " ", "?", "\u0007", "夜", "😀"),
  });
  fc.assert(
    fc.property(awkwardText, fc.integer({ min: 1, max: 12 }), (text, maxLength) => {
      const name = sanitizeDiskName(text, { maxLength });
      expect(findDiskNameViolation(name, { maxLength })).toBeUndefined();
      expect(name).not.toMatch(/\p{Surrogate}/u);
      expect(sanitizeDiskName(name, { maxLength })).toBe(name);
    }),
  );
});
