/*
 * Checks that salvageYaml gets back what stands around a fault in a YAML text. A table of
 * hand-made faults damages one place in a dumped sample plan and names the value that must come
 * out. A property test then puts a stray line into a generated document and expects the whole
 * value back.
 */
import fc from "fast-check";
import { dump } from "js-yaml";
import { expect, it } from "vitest";
import { salvageYaml } from "./salvage";

const plan = (title = "乙的来历") => ({
  meta: { name: "长夜" },
  cards: ["甲", "乙", "丙"].map((id) => ({ id, title: id === "乙" ? title : "旧友", tags: ["渡口", "雨"] })),
  ending_direction: { text: "雨停了。\n\n他回家。" },
});
const withOrder = (order: number) => plan().cards.map((card) => (card.id === "乙" ? { ...card, order } : card));
/**
 * Takes the whole line of the second card's title and captures its indentation. In the damage
 * texts `$&` puts that line back and `$1` indents a new line like it, in either list layout.
 */
const title = /^( +)title: 乙.*\n/m;
const card = (id: string) => ({ id });
const [first, second, third] = plan().cards;

it.each<[string, RegExp, string, object]>([
  ["a lone mark of a merge", title, "<<<<<<< HEAD\n$&", plan()],
  ["half a merge", title, "=======\n$&>>>>>>> 手机\n", plan()],
  ["a merge", title, "<<<<<<< 电脑\n$&=======\n    title: 手机上的\n>>>>>>> 手机\n", plan()],
  ["a merge of three", title, "<<<<<<< 电脑\n$&||||||| 原来\n=======\n    title: 手机上的\n>>>>>>> 手机\n", plan()],
  [
    "a merge in which both sides have added something",
    /^( *)- id: 丙/m,
    "<<<<<<< 电脑\n$1- id: 丁\n=======\n$1- id: 戊\n>>>>>>> 手机\n$&",
    { ...plan(), cards: [first, second, card("戊"), card("丁"), third] },
  ],
  ["an open quote", /乙的来历/, '"乙的来历', plan()],
  ["an open quote before a number", title, '$&$1order: "3\n', { ...plan(), cards: withOrder(3) }],
  ["a colon", /乙的来历/, "乙: 来历", plan("乙: 来历")],
  ["an open list", title, "$&$1mood: [雨\n", plan()],
  ["words that look like a field", title, "$&todo: 改这里\n", plan()],
  ["words that look like an entry", title, "$&- 改这里\n", plan()],
  ["words before the last field", /^ending/m, "记得改这里\nending", plan()],
  ["an open quote before the last field", /^ending/m, 'note: "改这里\nending', { ...plan(), note: "改这里" }],
])("reads all that stands around %s", (_, place, damage, rest) => {
  // Entries may stand in the same column as the field that holds them or further in. The salvage
  // cuts by columns, so both layouts have to pass.
  for (const seqNoIndent of [false, true]) {
    expect(salvageYaml(dump(plan(), { seqNoIndent }).replace(place, damage))).toEqual(rest);
  }
});

const word = fc.constantFrom(
  "夜雨",
  "he said: wait",
  "- dash",
  "it's",
  '"quoted"',
  "# mark",
  "[x]",
  "长\n行\n\n  尾",
  "尾\n",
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

it("loses nothing to a line that does not belong, wherever it stands", () => {
  fc.assert(
    fc.property(
      document,
      fc.double({ min: 0, max: 1, noNaN: true }),
      fc.constantFrom("<<<<<<< HEAD", "=======", "---", "记得改这里", "\0\0"),
      fc.constantFrom(-1, 30),
      fc.boolean(),
      (value, place, stray, lineWidth, seqNoIndent) => {
        // At 30 long texts are folded over several lines, so the stray line can also fall inside
        // one.
        const lines = dump(value, { lineWidth, seqNoIndent }).split("\n");
        // Place 0 puts the line before everything, place 1 after the last written line but before
        // the empty piece that split leaves. A line break therefore follows it even there, which
        // the line of zero bytes needs to be removed as a whole.
        lines.splice(Math.ceil(place * (lines.length - 1)), 0, stray);
        expect(salvageYaml(lines.join("\n"))).toEqual(value);
      },
    ),
    { numRuns: 400 },
  );
});
