/*
 * Compares writeYaml with the reader and with the YAML library on generated records. The texts
 * lean towards those that YAML could take for numbers, null or marks.
 */
import fc from "fast-check";
import { dump } from "js-yaml";
import { expect, it } from "vitest";
import { readYaml, writeYaml } from "./yaml-text";

const texts = fc.oneof(
  fc.string({ unit: "binary" }),
  fc
    .array(fc.constantFrom("雾江", "a", " ", "\n", "\t", ":", "#", "-", "'", '"', "　", "0", "..."))
    .map((parts) => parts.join("")),
  fc.constantFrom("No", "null", "~", "00012", "1e5", "2025-03-01", "<<", "=", "0x1f", "on"),
);
const { value: values } = fc.letrec<{ value: unknown }>((tie) => ({
  value: fc.oneof(
    { depthSize: "small" },
    texts,
    fc.constantFrom(null, true, 0, -0, 0.1, 1e21, -7),
    fc.array(tie("value"), { maxLength: 4 }),
    fc.dictionary(texts, tie("value"), { maxKeys: 4 }),
  ),
}));
const records = fc.dictionary(texts, values, { maxKeys: 4 });

it("reads back whatever it writes, also with more text after it", () => {
  fc.assert(
    fc.property(records, (record) => {
      // The second record follows directly, so a document end mark left after the first would make
      // this fail.
      expect(readYaml(writeYaml({ record }) + writeYaml({ after: 1 }))).toEqual({ record, after: 1 });
    }),
    { numRuns: 1000 },
  );
});

it("writes like the library, so that files of former versions do not change as a whole", () => {
  fc.assert(
    fc.property(records, (record) => {
      // The library may close the document with "..." after a text ending in blank lines;
      // writeYaml leaves that out, so it is removed here too.
      expect(writeYaml(record)).toBe(dump(record, { lineWidth: -1, noRefs: true }).replace(/\n\.\.\.\n$/, "\n"));
    }),
    { numRuns: 1000 },
  );
});
