/*
 * Checks the reading of a JSON answer that is still arriving: random prose cut at random places,
 * then fixed cases for what is raw, pending or broken.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { extractChainDraftView } from "./chain-draft";

it("shows the prose of an answer in JSON as it grows, never a piece of an escape", () => {
  fc.assert(
    fc.property(
      fc.string({ unit: fc.constantFrom(...'灯a🏮\n"\\/\u0001') }),
      fc.constantFrom("", "```json\n"),
      fc.nat(),
      (text, fence, cut) => {
        // The pattern matches single code units, so a lantern becomes two escapes and a cut can
        // fall between its halves.
        const escaped = JSON.stringify({ title: "守夜", text, notes: "后记" }).replace(/[^\0-~]/g, (unit) =>
          unit.length === 1 ? `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}` : unit,
        );
        const answer = fence + escaped;
        expect(extractChainDraftView(answer)).toEqual({ kind: "closed", text });
        // The remainder keeps the cut below the full length, so at least the closing brace is
        // missing.
        const part = extractChainDraftView(answer.slice(0, cut % answer.length));
        expect(part.kind).not.toBe("raw");
        expect(text.startsWith(part.text)).toBe(true);
      },
    ),
  );
});

it.each([
  ["no JSON", "灯油不对。{", { kind: "raw", text: "灯油不对。{" }],
  ["nothing yet", " \n", { kind: "pending", text: "" }],
  ["an escape that JSON does not know", '{"text":"a\\x"}', { kind: "raw", text: '{"text":"a\\x"}' }],
  ["no hexadecimal digits", '{"text":"a\\u12g4"}', { kind: "raw", text: '{"text":"a\\u12g4"}' }],
  ["a piece of an escape", '{"text":"a\\u12', { kind: "pending", text: "a" }],
])("%s", (_, streamed, view) => expect(extractChainDraftView(streamed)).toEqual(view));
