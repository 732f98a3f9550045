/*
 * Runs the payload guards on one valid shape each and on variants that differ in a single field,
 * so a failing case points to the rule that broke.
 */
import { expect, it } from "vitest";
import { isDeconFindingsLike, isDeconStylePayloadLike, isDeconStyleStatsLike } from "./payload-shapes";

const evidence = [{ paraRange: { start: 3, end: 5 }, quote: "潮退了。" }];
/**
 * The given fields are spread last and so replace the valid ones, or add a craftHint.
 */
const findings = (finding: object) => ({
  synthesis: "",
  findings: [{ insight: "先压后放", elaboration: "三章一放", evidence, ...finding }],
});
// No findings and an empty synthesis are still a valid payload. A finding without evidence is not,
// and a craftHint may be null but not a text.
it.each([
  [null, false],
  [{ findings: [], synthesis: "" }, true],
  [findings({}), true],
  [findings({ craftHint: null }), true],
  [findings({ craftHint: "fubi" }), false],
  [findings({ evidence: [] }), false],
  [findings({ evidence: [{ quote: "潮退了。" }] }), false],
])("findings %j: %s", (payload, isDrawn) => expect(isDeconFindingsLike(payload)).toBe(isDrawn));

const style = { sections: { stats: "a", excerpt: "b", appendix: "c" }, bookTitle: null, materialId: "mat-1" };
// The title may be null but has to be there. An empty section fails just as a missing one does.
it.each([
  [style, true],
  [{ ...style, bookTitle: undefined }, false],
  [{ ...style, sections: { ...style.sections, excerpt: "" } }, false],
  [{ ...style, sections: { stats: "a", excerpt: "b" } }, false],
  [{ ...style, sections: ["a", "b", "c"] }, false],
])("style %j: %s", (payload, isDrawn) => expect(isDeconStylePayloadLike(payload)).toBe(isDrawn));

const lengths = { count: 1, min: 1, avg: 1, max: 1, sigma: 0 };
// A ratio above 1 is refused, and so is the average "1", since a numeric string is not converted.
it.each([
  [{ sentenceChars: lengths, paragraphChars: lengths, dialogueLineRatio: 0.4 }, true],
  [{ sentenceChars: lengths, paragraphChars: lengths, dialogueLineRatio: 1.2 }, false],
  [{ sentenceChars: lengths, paragraphChars: { ...lengths, avg: "1" }, dialogueLineRatio: 0.4 }, false],
])("measures %j: %s", (payload, isDrawn) => expect(isDeconStyleStatsLike(payload)).toBe(isDrawn));
