/*
 * Checks that episodePairsOf returns one and the same object for a checked document, yet counts
 * afresh for one still being changed.
 */
import { expect, it } from "vitest";
import { sampleDocument } from "../../../../../../tests/support/sample-project";
import { checkDocument } from "./checked-document";
import { episodePairsOf } from "./episode-pairs";

it("remembers the pairs of a loaded document, and of no other", () => {
  const loaded = checkDocument(sampleDocument({ chapters: 3 }));
  expect(episodePairsOf(loaded).episodeOf.size).toBe(3);
  expect(episodePairsOf(loaded)).toBe(episodePairsOf(loaded));

  // A spread copy is not frozen, so the call before the change must leave nothing remembered.
  const beingChanged = { ...loaded };
  episodePairsOf(beingChanged);
  beingChanged.episode_outlines = beingChanged.episode_outlines?.slice(1);
  expect(episodePairsOf(beingChanged).episodeOf.size).toBe(2);
});
