/*
 * Feeds `readLines` by hand, with random cuts and with an endless line, and compares the lines it
 * gives.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { LONGEST_LINE, readLines } from "./read-lines";

it("gives the same lines however the stream is cut", () => {
  // Signs of three and four bytes make cuts of 1 to 7 bytes fall inside a character.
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

it("gives up a line that has no end", () => {
  const lines: string[] = [];
  let ends = 0;
  const reader = readLines(
    (line) => lines.push(line),
    () => ends++,
  );
  reader.push("雾\n");
  // Eight pieces reach the limit exactly, the ninth crosses it, and from then on even a line feed
  // starts nothing new.
  const piece = "a".repeat(LONGEST_LINE / 8);
  for (let count = 0; count < 10; count++) reader.push(piece);
  reader.push("\n雨\n");
  reader.end();
  expect([lines, ends]).toEqual([["雾"], 1]);
});
