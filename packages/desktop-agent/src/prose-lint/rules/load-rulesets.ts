/*
 * Builds the active rule set in two stages. The first reads the rulesets in configured order,
 * normalizes each record and merges them by id into a catalogue; the second applies the
 * configuration to each entry and sorts the survivors by kind of detector. One diagnostics list
 * and one alias map are filled during the first stage and handed to the second. Order matters
 * throughout: later rulesets replace earlier rules, and aliases gathered so far affect how later
 * records are named.
 */
import { applyConfig, type CatalogEntry, isExplicitlyEnabled, type LintConfig } from "./lint-configuration";
import { DEFAULT_NAMESPACE_ALIASES } from "./namespace-aliases";
import { normalizeRule } from "./normalize-rule";
import type {
  DensityRule,
  DetectorRule,
  HandlerRule,
  NormalizedRule,
  RegexRule,
  RuleDiagnostic,
  SemanticRule,
} from "./rule-record";
import { loadManifest, loadRulesetRecords } from "./ruleset-files";

/** The active rules, sorted by how they are scanned. */
export interface LoadedRuleSet {
  rules: NormalizedRule[];
  regexRules: RegexRule[];
  /** Held and counted; no scan evaluates them. */
  semanticRules: SemanticRule[];
  densityRules: DensityRule[];
  handlerRules: HandlerRule[];
  diagnostics: RuleDiagnostic[];
  summary: RegistrySummary;
}

export interface RegistrySummary {
  /**
   * A ruleset that is turned off appears here only if at least one of its rules was turned on
   * explicitly.
   */
  rulesets: string[];
  /**
   * Counts the catalogue after merging: a replaced rule counts once, and rules skipped with their
   * ruleset do not count.
   */
  totalRules: number;
  activeRules: number;
  disabledRules: number;
  namespaces: { namespace: string; totalRules: number; activeRules: number }[];
}

export interface RuleCatalog {
  catalog: CatalogEntry[];
  diagnostics: RuleDiagnostic[];
  /** The built-in names and those of every loaded ruleset. */
  namespaceAliases: ReadonlyMap<string, string>;
  loadedRulesets: string[];
}

/** Reads the configured rulesets from their files. The first fault ends the loading; nothing partial comes back. */
export async function loadRules(config: LintConfig): Promise<LoadedRuleSet> {
  const { catalog, diagnostics, namespaceAliases, loadedRulesets } = await loadRuleCatalog(config);
  return materializeRules(catalog, config, diagnostics, namespaceAliases, loadedRulesets);
}

export async function loadRuleCatalog(config: LintConfig): Promise<RuleCatalog> {
  const diagnostics: RuleDiagnostic[] = [];
  /** A rule that replaces another keeps its place in the order, as maps do. */
  const registry = new Map<string, CatalogEntry>();
  const loadedRulesets: string[] = [];
  // A copy, so that names added by rulesets do not leak into the defaults and the next load.
  const aliases = new Map(DEFAULT_NAMESPACE_ALIASES);

  for (const rulesetId of config.rulesets) {
    const isOff = config.rulesetOverrides.get(rulesetId) === "off";
    const manifest = await loadManifest(rulesetId);
    // Added before this ruleset's records are normalized, so they apply to it and to later
    // rulesets, but not to rules already normalized. A name defined twice takes the later meaning.
    for (const [name, namespace] of Object.entries(manifest.namespaceAliases ?? {})) aliases.set(name, namespace);
    let skipped = 0;
    let merged = 0;
    for (const record of await loadRulesetRecords(manifest, diagnostics)) {
      const rule = normalizeRule(record, manifest, aliases, diagnostics);
      // Already reported by normalizeRule; it counts neither as skipped nor as merged.
      if (!rule) continue;
      // Even in a ruleset that is off, a rule turned on by its id or namespace goes through to the
      // catalogue.
      if (isOff && !isExplicitlyEnabled(rule, config, aliases)) {
        skipped++;
        continue;
      }
      const replaced = registry.get(rule.id)?.rule;
      // Reported before the entry is overwritten, while the previous source is still known.
      if (replaced) diagnostics.push(overrideWarning(replaced, rule));
      // A record that does not mention enabled is on. Rules that are off are kept too, since the
      // configuration can still turn them on.
      registry.set(rule.id, { rule, defaultEnabled: record.enabled !== false });
      merged++;
    }
    if (isOff) {
      const message = `规则包 ${rulesetId} 已被配置关闭，跳过 ${skipped} 条规则，显式启用 ${merged} 条规则。`;
      diagnostics.push({ level: "info", code: "ruleset-disabled", message, ruleset: rulesetId });
    }
    // An active ruleset is listed even when it contributes no rules.
    if (!isOff || merged > 0) loadedRulesets.push(rulesetId);
  }
  return { catalog: [...registry.values()], diagnostics, namespaceAliases: aliases, loadedRulesets };
}

function overrideWarning(previous: NormalizedRule, next: NormalizedRule): RuleDiagnostic {
  return {
    level: "warning",
    code: "rule-override",
    message: `规则 ${next.id} 被规则包 ${next.ruleset} 覆盖；旧来源为 ${previous.ruleset}。`,
    ruleId: next.id,
    namespace: next.namespace,
    previousRuleset: previous.ruleset,
    nextRuleset: next.ruleset,
  };
}

export function materializeRules(
  catalog: readonly CatalogEntry[],
  config: LintConfig,
  diagnostics: RuleDiagnostic[],
  aliases: ReadonlyMap<string, string>,
  rulesets: string[],
): LoadedRuleSet {
  // applyConfig returns a list of one rule or none, so flattening drops the disabled ones and
  // keeps catalogue order.
  const rules = catalog.flatMap((entry) => applyConfig(entry, config, aliases));
  return {
    rules,
    regexRules: rules.filter((rule): rule is RegexRule => detectorType(rule) === "regex"),
    semanticRules: rules.filter((rule): rule is SemanticRule => detectorType(rule) === "semantic"),
    densityRules: rules.filter((rule): rule is DensityRule => detectorType(rule) === "density"),
    handlerRules: rules.filter((rule): rule is HandlerRule => rule.handler !== undefined),
    diagnostics,
    summary: summarizeRegistry(catalog, rules, rulesets),
  };
}

/**
 * A rule without a detector gives undefined and so falls into none of the three detector lists.
 */
function detectorType(rule: NormalizedRule): DetectorRule["detector"]["type"] | undefined {
  return rule.detector?.type;
}

export function summarizeRegistry(
  entries: readonly CatalogEntry[],
  activeRules: readonly NormalizedRule[],
  rulesets: string[],
): RegistrySummary {
  // Matching by id works because applyConfig returns changed copies, and catalogue ids are unique.
  // Object identity would find nothing.
  const active = new Set(activeRules.map(({ id }) => id));
  const namespaces = new Map<string, RegistrySummary["namespaces"][number]>();
  for (const { rule } of entries) {
    const { namespace } = rule;
    // Namespaces are counted from the whole catalogue, so one whose rules are all off is still
    // listed with 0 active.
    const counts = namespaces.get(namespace) ?? { namespace, totalRules: 0, activeRules: 0 };
    counts.totalRules++;
    if (active.has(rule.id)) counts.activeRules++;
    namespaces.set(namespace, counts);
  }
  return {
    rulesets,
    totalRules: entries.length,
    activeRules: activeRules.length,
    disabledRules: entries.length - activeRules.length,
    namespaces: [...namespaces.values()].sort((a, b) => a.namespace.localeCompare(b.namespace)),
  };
}
