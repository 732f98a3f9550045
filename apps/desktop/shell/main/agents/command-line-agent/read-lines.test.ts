import fc from "fast-check";
import { expect, it } from "vitest";
import { readLines } from "./read-lines";

it("gives the same lines however the stream is cut", () => {
  const text = fc.array(fc.constantFrom("\n", "\r", "雾", "𠮷", "a"), { maxLength: 30 }).map((parts) => parts.join(""));
  fc.assert(
    fc.property(text, fc.integer({ min: 1, max: 7 }), (text, size) => {
      const lines: string[] = [];
      const reader = readLines((line) => lines.push(line));
      const bytes = Buffer.from(text);
      for (let start = 0; start < bytes.length; start += size) reader.push(bytes.subarray(start, start + size));
      reader.end();
      const expected = text.split("\n");
      expect(lines).toEqual(expected.at(-1) ? expected : expected.slice(0, -1));
    }),
  );
});
