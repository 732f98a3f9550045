/*
 * Completes one raw rule record: it gives the namespace its settled name, fills in review and
 * scope, and decides whether the rule may be fixed mechanically. Explicit values go before the
 * policy for the rule id, then the policy for the namespace, then a fixed fallback. Fixability is
 * further limited by the kind of rule, and conflicts are appended to the caller's diagnostics
 * instead of being thrown.
 */
import type { LintFixability, LintReview } from "@tessary/shared-contracts";
import { HANDLER_NAMES } from "./handler-names";
import { normalizeNamespace } from "./namespace-aliases";
import { compactObject } from "./rule-fields";
import { DEFAULT_NAMESPACE_POLICY, DEFAULT_RULE_POLICY, type RulePolicy } from "./rule-policy";
import type {
  DetectorRuleRecord,
  NormalizedRule,
  NormalizedScope,
  RuleDiagnostic,
  RuleRecord,
  RulesetManifest,
} from "./rule-record";

/** Settles what a rule leaves open. A rule whose handler this version does not have is left out with a warning. */
export function normalizeRule(
  rule: RuleRecord,
  manifest: Pick<RulesetManifest, "id">,
  aliases: ReadonlyMap<string, string>,
  diagnostics: RuleDiagnostic[],
): NormalizedRule | undefined {
  // Done first because the policy lookup and all notices use the settled name.
  const namespace = normalizeNamespace(rule.namespace, aliases);
  const notice = (level: RuleDiagnostic["level"], code: string, message: string) =>
    diagnostics.push({ level, code, message, ruleset: manifest.id, ruleId: rule.id, namespace });
  if (namespace !== rule.namespace) {
    notice("info", "namespace-alias", `namespace ${rule.namespace} 已归一化为 ${namespace}。`);
  }
  const namespacePolicy = DEFAULT_NAMESPACE_POLICY.get(namespace);
  const rulePolicy = DEFAULT_RULE_POLICY.get(rule.id);
  // With nothing stated and no policy, review ends as "agent". A scope without a layer becomes
  // "all", which isScopedRule relies on.
  const settled = {
    namespace,
    ruleset: manifest.id,
    review: rule.review ?? rulePolicy?.review ?? namespacePolicy?.review ?? deriveReview(),
    scope: compactObject<NormalizedScope>({ layer: rule.scope?.layer ?? "all", position: rule.scope?.position }),
  };
  const declared = rule.fixability;

  if (rule.handler) {
    const { name } = rule.handler;
    // Checked at load time so that an unregistered name never reaches the scan.
    if (!HANDLER_NAMES.some((known) => known === name)) {
      const reason = "未在当前版本注册，规则已跳过（可能来自更新版本的规则包）。";
      notice("warning", "unknown-handler-name", `规则 ${rule.id} 引用的 handler "${name}" ${reason}`);
      return undefined;
    }
    // Declaring manual, or nothing, agrees with the result and needs no notice.
    if (declared !== undefined && declared !== "manual") {
      const message = `规则 ${rule.id} 是 handler 规则，fixability 恒为 manual；声明的 ${declared} 已忽略。`;
      notice("error", "handler-rule-not-fixable", message);
    }
    // The settled values are spread after the record, so they replace its raw namespace, review
    // and scope.
    return { ...rule, ...settled, fixability: "manual" };
  }

  let fixability = resolveFixability(rule, rulePolicy?.fixability ?? namespacePolicy?.fixability);
  // This also catches a fixability that came from a policy. A mechanical.zero-width rule that
  // replaces text but is limited to the narrative layer would be auto by policy, and is lowered to
  // manual here.
  if (fixability !== "manual" && isScopedRule(settled)) {
    const lowered = `fixability ${fixability} 已降级为 manual（机械修复只允许全文全域）。`;
    notice("error", "scoped-rule-not-auto-fixable", `规则 ${rule.id} 声明了非全域 scope，${lowered}`);
    fixability = "manual";
  }
  // resolveFixability has already returned manual for a density rule; this only reports that the
  // declared value was ignored.
  if (rule.detector.type === "density" && declared !== undefined && declared !== "manual") {
    const message = `规则 ${rule.id} 是 density 规则，fixability 恒为 manual；声明的 ${declared} 已忽略。`;
    notice("error", "density-rule-not-fixable", message);
  }
  return { ...rule, ...settled, fixability };
}

/** Only a pattern that says what to write instead can be fixed without the author. */
export function resolveFixability(
  rule: DetectorRuleRecord,
  policyFixability: RulePolicy["fixability"],
): LintFixability {
  const isMechanical = rule.detector.type === "regex" && rule.action.type === "replace";
  // For other rules a declared value is passed over without notice here; the caller reports the
  // density case.
  return isMechanical ? (rule.fixability ?? policyFixability ?? deriveFixability()) : "manual";
}

/** A rule that looks at a part of the text only. */
export function isScopedRule({ scope }: { scope: NormalizedScope }): boolean {
  // A position narrows the scope even when the layer is "all".
  return scope.layer !== "all" || scope.position !== undefined;
}

export function deriveReview(): LintReview {
  return "agent";
}

/**
 * The cautious end of the chain: without a declaration or policy, even a regex replacement is left
 * to the author.
 */
export function deriveFixability(): LintFixability {
  return "manual";
}
