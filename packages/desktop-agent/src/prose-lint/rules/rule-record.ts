import type { LintFixability, LintLevel, LintReview } from "@tessary/shared-contracts";

/** One rule of a ruleset, as its file states it. What it leaves open is settled by `normalizeRule`. */
export type RuleRecord = DetectorRuleRecord | HandlerRuleRecord;

export interface DetectorRuleRecord extends RuleFields {
  detector: Detector;
  handler?: undefined;
  action: RuleAction;
}

/** For what no pattern can find: names one of the detectors written in code. */
export interface HandlerRuleRecord extends RuleFields {
  handler: RuleHandler;
  detector?: undefined;
  action: SuggestAction;
}

interface RuleFields {
  id: string;
  /** The rule's category, such as "contrast.binary", or an alias of one. */
  namespace: string;
  ruleset?: string;
  title: string;
  level: LintLevel;
  review?: LintReview;
  fixability?: LintFixability;
  /** False: off until a configuration turns the rule on. */
  enabled?: boolean;
  /** How the rule was calibrated. Read by people only, like examples and source. */
  note?: string;
  examples?: RuleExample[];
  source?: RuleSource;
  scope?: RuleScope;
}

export type Detector = RegexDetector | SemanticDetector | DensityDetector;

export interface RegexDetector {
  type: "regex";
  targets: string[];
  flags?: string;
}

/** Waits for a model to judge it; no scan evaluates it. */
export interface SemanticDetector {
  type: "semantic";
  prompt: string;
}

/** Harmless one by one: reports once, when the hits of its patterns pile up. */
export interface DensityDetector {
  type: "density";
  patterns: DensityPattern[];
  minHits: number;
  /** Hits per thousand visible characters. */
  perKilo?: number;
  coreMinHits?: number;
  minBuckets?: number;
  minChars?: number;
  granularity?: DensityGranularity;
}

export type DensityGranularity = "doc" | "paragraph";

export interface DensityPattern {
  target: string;
  flags?: string;
  /** The group that the pattern's hits count towards. */
  bucket?: string;
  core?: boolean;
}

export interface RuleHandler {
  type: "builtin";
  name: string;
}

export type RuleAction = ReplaceAction | SuggestAction;

export interface ReplaceAction {
  type: "replace";
  /** Templates such as "$1了". The first is what an automatic fix writes; an empty one deletes the match. */
  replacements: string[];
}

export interface SuggestAction {
  type: "suggest";
  message: string;
}

export interface RuleExample {
  text: string;
  /** False for sound prose that the rule has to leave alone. */
  hit: boolean;
  fix?: string;
  reason?: string;
}

export interface RuleSource {
  version?: string;
  canonicalKey?: string;
  importedFrom?: string;
}

/** Narration, speech in quotation marks, or both. */
export type ScopeLayer = "narrative" | "quoted" | "all";

export interface ScopePosition {
  kind: "opening" | "ending";
  /** Visible characters from that end of the text. */
  chars: number;
}

export interface RuleScope {
  layer?: ScopeLayer;
  position?: ScopePosition;
}

/** A scope whose layer is settled. */
export interface NormalizedScope {
  layer: ScopeLayer;
  position?: ScopePosition;
}

interface SettledFields {
  ruleset: string;
  review: LintReview;
  fixability: LintFixability;
  scope: NormalizedScope;
}

export type DetectorRule = DetectorRuleRecord & SettledFields;
export type HandlerRule = HandlerRuleRecord & SettledFields;
/** A rule with nothing left open. */
export type NormalizedRule = DetectorRule | HandlerRule;

export type RegexRule = DetectorRule & { detector: RegexDetector };
export type SemanticRule = DetectorRule & { detector: SemanticDetector };
export type DensityRule = DetectorRule & { detector: DensityDetector };

/** The manifest of a ruleset. */
export interface RulesetManifest {
  id: string;
  title: string;
  version: string;
  description?: string;
  namespaceAliases?: Record<string, string>;
}

/** Something noticed while loading. It stops nothing, whatever its level. */
export interface RuleDiagnostic {
  level: "error" | "warning" | "info";
  code: string;
  message: string;
  ruleset?: string;
  ruleId?: string;
  namespace?: string;
  previousRuleset?: string;
  nextRuleset?: string;
}
