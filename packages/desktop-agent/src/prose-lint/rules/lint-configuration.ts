import type { LintFixability, LintLevel, LintReview } from "@tessary/shared-contracts";
import { normalizeNamespace } from "./namespace-aliases";
import { compactObject } from "./rule-fields";
import type { NormalizedRule } from "./rule-record";

/** Which rules are active, and what they are overridden with. The order of the maps counts. */
export interface LintConfig {
  /** Loaded in this order. */
  rulesets: string[];
  trustedRulesets: string[];
  /** "on" turns every rule of the ruleset on, "off" all but those that are turned on by name. */
  rulesetOverrides: ReadonlyMap<string, "on" | "off">;
  /** By namespace, or an alias of one. */
  namespaces: ReadonlyMap<string, RuleOverride>;
  /** By rule id. */
  rules: ReadonlyMap<string, RuleOverride>;
  ignoreTerms: string[];
  output: string;
}

export interface RuleOverride {
  enabled?: boolean;
  level?: LintLevel;
  review?: LintReview;
  fixability?: LintFixability;
}

/** A rule of the catalogue, before a configuration has its say. */
export interface CatalogEntry {
  rule: NormalizedRule;
  defaultEnabled: boolean;
}

type Aliases = ReadonlyMap<string, string>;

export function defaultLintConfig(): LintConfig {
  return {
    rulesets: ["builtin/default"],
    trustedRulesets: [],
    rulesetOverrides: new Map(),
    namespaces: new Map(),
    rules: new Map(),
    ignoreTerms: [],
    output: "json",
  };
}

/** The rule as configured, or nothing when it ends up off. */
export function applyConfig({ rule, defaultEnabled }: CatalogEntry, config: LintConfig, aliases: Aliases) {
  const { level, review, fixability } = rule;
  const start = {
    enabled: defaultEnabled || config.rulesetOverrides.get(rule.ruleset) === "on",
    level,
    review,
    fixability,
  };
  const forNamespace = applyOverride(start, resolveNamespaceOverride(config.namespaces, rule.namespace, aliases));
  const { enabled, ...values } = applyOverride(forNamespace, config.rules.get(rule.id));
  return enabled ? [{ ...rule, ...values }] : [];
}

export function applyOverride(state: Required<RuleOverride>, override: RuleOverride = {}): Required<RuleOverride> {
  return { ...state, ...compactObject(override) };
}

/** Turned on by name or by its namespace. The word on the rule itself goes first. */
export function isExplicitlyEnabled(rule: NormalizedRule, config: LintConfig, aliases: Aliases): boolean {
  const ofNamespace = resolveNamespaceOverride(config.namespaces, rule.namespace, aliases);
  return config.rules.get(rule.id)?.enabled ?? ofNamespace?.enabled ?? false;
}

/** The first override written for the namespace, under whichever of its names. */
export function resolveNamespaceOverride(
  overrides: LintConfig["namespaces"],
  namespace: string,
  aliases: Aliases,
): RuleOverride | undefined {
  for (const [name, override] of overrides) {
    if (normalizeNamespace(name, aliases) === namespace) return override;
  }
  return undefined;
}
