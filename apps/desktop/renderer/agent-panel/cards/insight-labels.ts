import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import { textOr } from "../labels/text-or";

export type InsightSeverity = "error" | "warning" | "info";

/** Reviews have names of their own for how grave a finding is. */
export function toInsightSeverity(raw: string | undefined): InsightSeverity | undefined {
  if (raw === "error" || raw === "warning" || raw === "info") return raw;
  if (raw === "block") return "error";
  return raw === "warn" ? "warning" : undefined;
}

/** What kind of problem a check has found; a code without a text is shown as it is. */
export const insightCodeLabel = (code: string, t: Lookup): string => textOr(code, `agent.insight.code.${code}`, t);

const ID_OF_A_LINT_RULE = /^[\w-]+\.[\w-]+$/;

/** What a review's finding is about. Those of the prose check bear the id of a rule, and say in words what it is. */
export const findingKind = (kind: string | undefined, t: Lookup): string | undefined =>
  kind && !ID_OF_A_LINT_RULE.test(kind) ? nameOf(kind, t) : undefined;
