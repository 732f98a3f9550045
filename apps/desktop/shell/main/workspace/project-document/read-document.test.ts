/*
 * Cuts a written sample at random places, adds damage, and expects the reading to keep its meta
 * and, for later cuts, the first chapter.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { sampleDocument } from "../../../../../../tests/support/sample-project";
import { readDocument } from "./read-document";
import { writeYaml } from "./yaml-text";

const document = sampleDocument({ chapters: 12 });
const text = writeYaml(document);

it("opens a document that is damaged anywhere, with everything that stood whole before the damage", () => {
  const firstChapter = text.indexOf("sort_order: 1");
  fc.assert(
    fc.property(
      fc.integer({ min: text.indexOf("name:"), max: text.length - 1 }),
      fc.constantFrom('"', "\u0000", "\n: [", ""),
      (at, damage) => {
        // The empty damage is a mere cut; `trimEnd` puts the others right behind the last visible
        // character.
        const reading = readDocument(text.slice(0, at).trimEnd() + damage);
        expect(reading).toHaveProperty("document.meta");
        if (at > firstChapter) expect(reading).toHaveProperty("document.novel.chapters.0", document.novel?.chapters[0]);
      },
    ),
    { numRuns: 100 },
  );
});
