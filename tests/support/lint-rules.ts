import { createEngine, type LintEngine } from "../../packages/desktop-agent/src/prose-lint/engine";
import { defaultLintConfig } from "../../packages/desktop-agent/src/prose-lint/rules/lint-configuration";
import { materializeRules } from "../../packages/desktop-agent/src/prose-lint/rules/load-rulesets";
import { normalizeRule } from "../../packages/desktop-agent/src/prose-lint/rules/normalize-rule";
import { validateRuleRecord } from "../../packages/desktop-agent/src/prose-lint/rules/read-rule";

/** A rule as a ruleset file states it; only what the test is about has to be said. */
export function lintRule(fields: Record<string, unknown>): Record<string, unknown> {
  const { id = "rule" } = fields;
  return { id, namespace: "test", title: `${id}`, level: "low", action: { type: "suggest", message: "改" }, ...fields };
}

/** The scanner with these rules alone, read like those of a file. */
export function engineOf(...rules: Record<string, unknown>[]): LintEngine {
  const catalog = rules.map((fields, index) => {
    const record = validateRuleRecord(lintRule({ id: `rule-${index}`, ...fields }), `[${index}]`, [], "test");
    const rule = record && normalizeRule(record, { id: "test" }, new Map(), []);
    if (!rule) throw new Error(`Rule ${index} was left out`);
    return { rule, defaultEnabled: true };
  });
  return createEngine(materializeRules(catalog, defaultLintConfig(), [], new Map(), ["test"]));
}
