/*
 * Checks automatic fixes by the text they produce and by the places they report. Most tests build
 * a small engine from ad hoc regex rules and compare the fixed text with its patches; the last
 * table calls the template expansion directly. Places are lines and columns in the fixed text,
 * counted from 1 in whole characters, with the end column included, except that an empty patch
 * starts and ends on the same column.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { engineOf } from "../../../../../tests/support/lint-rules";
import { expandReplacementTemplate } from "./expand-template";

/**
 * The id joins the target and the first replacement, so expected places can name a rule by what it
 * does: `auto("甲", "乙乙")` is `甲→乙乙`.
 */
const auto = (target: string, ...replacements: string[]) => ({
  id: `${target}→${replacements[0]}`,
  fixability: "auto",
  detector: { type: "regex", targets: [target] },
  action: { type: "replace", replacements },
});

function fix(text: string, ...rules: Record<string, unknown>[]) {
  const { patches, fixedText, changed } = engineOf(...rules).projectAutoFixes({
    text,
    chapterId: "c",
    filePath: "c.md",
  });
  const places = patches.map(({ ruleId, span }) => [ruleId, span.line, span.column, span.endLine, span.endColumn]);
  return { fixedText, changed, places, patches };
}

test("a deletion leaves an empty patch where it was, with all that the rule offers", () => {
  const { patches, fixedText } = fix("甲\u200B乙", auto("\u200B", "", " "));
  expect(fixedText).toBe("甲乙");
  expect(patches).toEqual([
    {
      chapterId: "c",
      filePath: "c.md",
      ruleId: "\u200B→",
      span: { line: 1, column: 2, endLine: 1, endColumn: 2 },
      replacements: ["", " "],
    },
  ]);
});

test("nothing but prose is touched, and no match reaches across what is not", () => {
  const text = "---\na: 甲\n---\n甲`甲`甲\n[甲](甲)\n```\n甲\n```\n甲";
  const { fixedText, places } = fix(text, auto("甲", "乙乙"), auto("乙`.*乙", "丙"));
  expect(fixedText).toBe("---\na: 甲\n---\n乙乙`甲`乙乙\n[甲](甲)\n```\n甲\n```\n乙乙");
  expect(places).toEqual([
    ["甲→乙乙", 4, 1, 4, 2],
    ["甲→乙乙", 4, 6, 4, 7],
    ["甲→乙乙", 9, 1, 9, 2],
  ]);
});

test("a later rule takes over what it changes, and moves what lies behind", () => {
  expect(fix("甲", auto("甲", "乙乙"), auto("乙", "丙"))).toMatchObject({
    fixedText: "丙丙",
    places: [
      ["乙→丙", 1, 1, 1, 1],
      ["乙→丙", 1, 2, 1, 2],
    ],
  });
  // Deleting the three x leaves empty changes at offsets 0, 0 and 1 of 二𠮷. The last rule rewrites
  // that whole text: the change at 1 lies inside and is dropped, the two at 0 only touch its edge
  // and stay.
  expect(fix("xx一x𠮷", auto("一", "二"), auto("x", ""), auto("二(𠮷)", "$1$1"))).toMatchObject({
    fixedText: "𠮷𠮷",
    places: [
      ["x→", 1, 1, 1, 1],
      ["x→", 1, 1, 1, 1],
      ["二(𠮷)→$1$1", 1, 1, 1, 2],
    ],
  });
  // Two rules that cancel out still count as a change, though the text ends as it began. A rule
  // that writes back just what it matched makes no edit.
  expect(fix("x", auto("x", "y"), auto("y", "x"))).toMatchObject({ fixedText: "x", changed: true });
  expect(fix("x", auto("x", "x"), auto("y", "x"))).toMatchObject({ fixedText: "x", changed: false });
});

test("every patch of one rule lies where its text was written", () => {
  const text = fc.string({ unit: fc.constantFrom("a", "b", "𠮷", "\n", "\u200B"), maxLength: 40 });
  fc.assert(
    fc.property(text, (content) => {
      const { fixedText, patches } = fix(content, auto("\u200B", ""), auto("a", "cd"));
      expect(fixedText).toBe(content.replaceAll("\u200B", "").replaceAll("a", "cd"));
      const lines = fixedText.split("\n");
      for (const { ruleId, span } of patches) {
        if (ruleId !== "a→cd") continue;
        // Spreading the line splits it by code point, so 𠮷 takes one column, not two.
        expect([...(lines[span.line - 1] ?? "")].slice(span.column - 1, span.endColumn).join("")).toBe("cd");
      }
    }),
  );
});

// In the first row `$10` has no group 10 and becomes group 1 followed by 0. In the third, `$21`
// stays as written, because group 2 took no part in the match.
test.each([
  ["(a)b", "$10|$0|$5|$$|$&|$`|$'", "a0|$0||$|ab|| cd"],
  ["(?<x>a)|(z)", "$<x>$<y>$<x", "a$<x"],
  ["(a)(z)?", "$2|$12|$21|$00|$01|\\n$", "|a2|$21|$00|a|\\n$"],
  ["b", "$`$'$1a", "a cda"],
])("%s with the template %s writes %s", (pattern, template, expected) => {
  const stretch = "ab cd";
  const match = stretch.match(new RegExp(pattern));
  expect(match && expandReplacementTemplate(template, match, stretch)).toBe(expected);
});
