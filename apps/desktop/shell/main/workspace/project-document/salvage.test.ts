import { isRecord } from "@tessary/shared-contracts";
import fc from "fast-check";
import { dump } from "js-yaml";
import { expect, it } from "vitest";
import { salvageYamlPrefix } from "./salvage";
import { readYaml } from "./yaml-text";

/** What the salvage means, without regard to time. */
function longestReadablePrefix(text: string): unknown {
  const lines = text.split("\n");
  for (let count = lines.length; count > 0; count--) {
    try {
      const value = readYaml(lines.slice(0, count).join("\n"));
      if (isRecord(value)) return value;
    } catch {
      // A shorter one may do.
    }
  }
  return undefined;
}

const word = fc.constantFrom(
  "夜雨",
  "he said: wait",
  "- dash",
  "it's",
  '"quoted"',
  "# mark",
  "a, b",
  "[x]",
  "长\n行\n\n  尾",
  "",
);
const texts = fc.array(word, { maxLength: 8 }).map((words) => words.join(" "));
const scene = fc.record({
  id: word,
  title: texts,
  tags: fc.array(word, { maxLength: 3 }),
  note: fc.record({ why: texts }),
});
const document = fc.record({
  meta: fc.record({ name: texts, logline: texts }),
  novel: fc.record({ chapters: fc.array(scene, { maxLength: 4 }) }),
  scenes: fc.array(scene, { maxLength: 4 }),
});
const damage = fc.record({
  at: fc.double({ min: 0, max: 1, noNaN: true }),
  removed: fc.nat({ max: 40 }),
  inserted: fc.constantFrom(
    "",
    '"',
    "'",
    "{",
    "[",
    "\n",
    "\n<<<<<<< HEAD\n",
    "\n---\n",
    "\u0000\u0000",
    "\nwords\nwithout end\n",
    ": ",
    "\t",
    "}",
  ),
  cutOff: fc.boolean(),
});

it("keeps the longest run of lines that still gives a document, wherever the damage lies", () => {
  fc.assert(
    fc.property(
      document,
      damage,
      fc.constantFrom(-1, 30),
      fc.integer({ min: -1, max: 3 }),
      fc.boolean(),
      (value, { at, removed, inserted, cutOff }, lineWidth, flowLevel, seqNoIndent) => {
        const text = dump(value, { lineWidth, flowLevel, seqNoIndent });
        const start = Math.floor(at * text.length);
        const damaged = text.slice(0, start) + inserted + (cutOff ? "" : text.slice(start + removed));
        expect(salvageYamlPrefix(damaged)).toEqual(longestReadablePrefix(damaged));
      },
    ),
    { numRuns: 400 },
  );
});
