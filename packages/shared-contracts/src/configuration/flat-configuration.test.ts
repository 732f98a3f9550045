/*
 * Pins the flat configuration format from both sides. Fixed examples cover single scalars, a
 * hand-edited file and the empty configuration; a property test then writes random entries and
 * expects the same list back.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { flatQuoted, flatText, parseFlatYaml, parseScalar, stringifyFlatYaml } from "./flat-configuration";

// 9007199254740993 stays text because as a number it prints back as 9007199254740992. "C:\x" in
// quotes is not valid JSON, so only its quotes are cut off.
test.each([
  ["", null],
  ["null", null],
  ["True", "True"],
  ["~", "~"],
  ["1.5", 1.5],
  ["1e+21", 1e21],
  ["1.50", "1.50"],
  ["1e3", "1e3"],
  ["007", "007"],
  ["-0", "-0"],
  ["1e400", "1e400"],
  ["9007199254740993", "9007199254740993"],
  ['""', ""],
  ['"', '"'],
  ['"a\\u4e00\\n"', "a一\n"],
  ['"C:\\x"', "C:\\x"],
  ["'it\\'s \\\"here\\\"'", 'it\'s "here"'],
  ["dark # at night", "dark # at night"],
])("reads %j as %j", (text, value) => {
  expect(parseScalar(text)).toBe(value);
});

test("a file edited by hand reads line by line", () => {
  // Trimming also removes the byte order mark, so the first line still begins with # and is
  // skipped.
  const text =
    "\ufeff  # 主力模型\r\nname: 夜班\r\nno colon here\n: no key\nport: 8080\nname: 白班\nbaseUrl: http://host:1/v1\n";
  expect([...parseFlatYaml(text)]).toEqual([
    ["name", "白班"],
    ["port", 8080],
    ["baseUrl", "http://host:1/v1"],
  ]);
});

test("an empty configuration is a single line feed", () => {
  expect(stringifyFlatYaml([])).toBe("\n");
  expect(stringifyFlatYaml([["a", flatQuoted("true")]])).toBe('a: "true"\n');
});

test("every text reads back as it was written, in order", () => {
  // Keys are written without quoting, so they must hold no colon, leading # or line break.
  const key = fc.stringMatching(/^[a-zA-Z0-9.]+$/);
  const text = fc.oneof(fc.string({ unit: "binary" }), fc.constantFrom("null", "true", "42", "1.50", "", " ", "-"));
  const value = fc.oneof(text, fc.boolean(), fc.constant(null), fc.integer());
  fc.assert(
    fc.property(fc.uniqueArray(fc.tuple(key, value), { selector: ([name]) => name }), (entries) => {
      // Without `flatText` the text "42" would come back as the number 42.
      const written = stringifyFlatYaml(entries.map(([k, v]) => [k, typeof v === "string" ? flatText(v) : v]));
      expect([...parseFlatYaml(written)]).toEqual(entries);
    }),
  );
});
