import type { LintFixability, LintReview } from "@tessary/shared-contracts";

/** What a rule gets where its record says nothing. */
export interface RulePolicy {
  review?: LintReview;
  fixability?: LintFixability;
}

/** Purely mechanical clean-ups, which nobody has to look at. */
const MECHANICAL = ["punctuation.dedup", "mechanical.zero-width"];

/** Calibrated well enough to hold up a draft. */
const FOR_THE_REVIEWER = [
  "cliche.voice-contrast",
  "ending.trailer",
  "explanation.chain",
  "rhythm.period-stutter",
  "rhythm.micro-action",
  "register.notice",
  "mechanical.stage-leak",
];

/** A matter of the author's style, or often wrong about sound prose. */
const FOR_THE_AUTHOR = [
  "punctuation.dash",
  "punctuation.dash-proliferation",
  "punctuation.dash-ellipsis-proliferation",
  "proliferation.mixed",
  "metaphor",
  "metaphor.like",
  "modifier",
  "modifier.measure",
  "modifier.extreme",
  "modifier.physiological",
  "absolute",
  "abstraction.hollow",
  "jargon.business",
  "vocabulary.body",
  "vocabulary.r18",
  "vocabulary.academic-anatomy",
  "color-description",
  "sound.once",
  "regex.advanced",
  "paragraph.merge-short",
  "paragraph.split-long",
  "rhythm",
  "numeral.three",
  "jargon.engineer",
  "jargon.social",
  "translationese",
  "structure.fragment",
  "mechanical.homoglyph",
  "rhythm.action-list",
  "rhythm.overcompressed",
  "rhythm.low-connective",
];

export const DEFAULT_NAMESPACE_POLICY: ReadonlyMap<string, Required<RulePolicy>> = new Map([
  ...forAll(MECHANICAL, { review: "none", fixability: "auto" }),
  ...forAll(FOR_THE_REVIEWER, { review: "agent", fixability: "manual" }),
  ...forAll(FOR_THE_AUTHOR, { review: "human", fixability: "manual" }),
]);

/** By rule id; goes before the policy of its namespace. */
export const DEFAULT_RULE_POLICY: ReadonlyMap<string, RulePolicy> = new Map([
  ["cn.modifier.measure.subject-measure-word", { review: "agent" }],
  ["cn.proliferation.mixed.repeated-de-pairs", { review: "agent" }],
]);

function forAll(namespaces: readonly string[], policy: Required<RulePolicy>) {
  return namespaces.map((namespace) => [namespace, policy] as const);
}
