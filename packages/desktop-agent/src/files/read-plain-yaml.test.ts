/*
 * Holds the reader against js-yaml on random documents, first as the library writes them and then
 * with random edits. Giving up is allowed there, since the reader may leave a text to the library;
 * only a differing value fails. A reader that always gave up would pass both, so the last test
 * fixes a text that it has to read, and the one entry that it may hand over.
 */
import fc from "fast-check";
import { CORE_SCHEMA, dump, legacyMapTag, loadAll } from "js-yaml";
import { expect, it } from "vitest";
import { readPlainYaml } from "./read-plain-yaml";

const schema = CORE_SCHEMA.withTags(legacyMapTag);
/**
 * Serves as the expected result and as the reader's help with single entries, so both go by one
 * schema. An edit can put in "---" and make two documents, which count as a failure.
 */
const readByLibrary = (text: string): unknown => {
  const documents = loadAll(text, { schema });
  if (documents.length !== 1) throw new Error("not one document");
  return documents[0];
};

const signs = [...":#-'\"|>&*!%@`?,[]{}~=<.\\/", "\t", "\r", "\u2028", "\ufeff", "...", "---", ": ", " #", "- "];
const words = ["雾江", "ab", "0", "12", "-0.5", "1e-5", "0x1f", "2025-03-01", "4f-1e", "null", "no", "True", "😀", "é"];
const texts = fc.array(fc.constantFrom(...signs, ...words, " ", "  ", "\n")).map((parts) => parts.join(""));
const { value: values } = fc.letrec<{ value: unknown }>((tie) => ({
  value: fc.oneof(
    { depthSize: "small" },
    texts,
    fc.constantFrom(null, true, 0, -0, 0.1, 1e21, -7, -0.3, [], {}),
    fc.array(tie("value"), { maxLength: 4 }),
    fc.dictionary(fc.oneof(fc.constantFrom("id", "title", "章节", "__proto__"), texts), tie("value"), { maxKeys: 4 }),
  ),
}));
const records = fc.dictionary(fc.constantFrom("meta", "novel", "场景"), values, { maxKeys: 3, minKeys: 1 });

it("reads what the library writes as the library reads it", () => {
  fc.assert(
    fc.property(records, fc.boolean(), (record, noArrayIndent) => {
      // At a width of 80 the library folds long texts over several lines, at -1 it never does.
      // Without references, a repeated object is written out again.
      const text = dump(record, { lineWidth: noArrayIndent ? 80 : -1, noRefs: true });
      const plain = readPlainYaml(text, readByLibrary);
      if (plain) expect(plain).toEqual(readByLibrary(text));
    }),
    { numRuns: 1000 },
  );
});

it("agrees with the library on texts that somebody has edited by hand, or leaves them to it", () => {
  const edit = fc.record({
    at: fc.nat(),
    cut: fc.nat({ max: 3 }),
    text: fc.constantFrom(...signs, ...words, " ", "\n", "\n  ", "a: b\n", "# x\n"),
  });
  fc.assert(
    fc.property(records, fc.array(edit, { minLength: 1, maxLength: 3 }), (record, edits) => {
      let text = dump(record, { lineWidth: -1, noRefs: true });
      for (const { at, cut, text: more } of edits) {
        // Turns any number into a place in the text, its very end included: for 10 signs, 25 gives
        // 25 % 11 = 3.
        const place = at % (text.length + 1);
        text = text.slice(0, place) + more + text.slice(place + cut);
      }
      const plain = readPlainYaml(text, readByLibrary);
      // The library throws on a broken text, so the test also fails when the reader accepts what
      // the library refuses.
      if (plain) expect(plain).toEqual(readByLibrary(text));
    }),
    { numRuns: 5000 },
  );
});

it("needs the library for single entries at most", () => {
  const text = [
    ...["meta:", "  id: 4f1e-0001", "  at: '2025-03-01T08:30:00.000Z'", '  say: "a\\nb"', "chapters:"],
    ...["  - id: a::b", "    sections:", "      - - x", "        - -0.3"],
    ...["    note: |-", "      一", "", "      二", "    more: >", "      三", ""],
  ].join("\n");
  const entries: string[] = [];
  const document = readPlainYaml(text, (entry) => {
    entries.push(entry);
    return readByLibrary(entry);
  });
  expect(document).toEqual(readByLibrary(text));
  // The folded text after ">" is all that goes to the library, with its indentation kept. Quotes,
  // nested lists and the "|-" text are read without it.
  expect(entries).toEqual(["    more: >\n      三\n"]);
});
