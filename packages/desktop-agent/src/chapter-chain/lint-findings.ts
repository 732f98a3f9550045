import {
  compareCodeUnits,
  groupByKey,
  isFilledText,
  recordOf,
  recordsIn,
  textsIn,
  trimmed,
  truncateChars,
} from "@tessary/shared-contracts";

/** How much of a chapter's lint report a model is given. */
export const LINT_L2_FINDING_LIMITS = {
  /** Of rules with hits, and of rules that are hit too often, each. */
  maxRules: 25,
  excerptsPerRule: 3,
  excerptChars: 40,
  densitySamples: 3,
} as const;

export interface LintProjection {
  findings: { ruleId: string; title: string; count: number; excerpts: string[] }[];
  densityIssues: { ruleId: string; hits: number; perKilo: number; samples: string[] }[];
  /** There were more rules. */
  truncated: boolean;
}

/** The report rule by rule, the most frequent first; undefined for what is no report. Only hits that a model may judge count. */
export function projectLintReportForL2(report: unknown): LintProjection | undefined {
  const { issues, densityIssues } = recordOf(report) ?? {};
  if (!Array.isArray(issues) || !Array.isArray(densityIssues)) return undefined;

  const { maxRules, excerptsPerRule, densitySamples } = LINT_L2_FINDING_LIMITS;
  const judged = recordsIn(issues)
    .filter(({ review }) => review === "agent")
    .filter(namesRule);
  const rules = [...groupByKey(judged, ({ ruleId }) => ruleId)].map(([ruleId, hits]) => {
    const excerpts = textsIn(hits.map(({ match }) => match))
      .map(excerptOf)
      .filter(isFilledText);
    return {
      ruleId,
      title: typeof hits[0].title === "string" ? hits[0].title : ruleId,
      count: hits.length,
      excerpts: [...new Set(excerpts)].slice(0, excerptsPerRule),
    };
  });
  const crowded = recordsIn(densityIssues)
    .filter(namesRule)
    .map(({ ruleId, hits, perKilo, samples }) => ({
      ruleId,
      hits: Number(hits),
      perKilo: Number(perKilo),
      samples: textsIn(samples).slice(0, densitySamples).map(excerptOf),
    }));
  return {
    findings: rules.sort((a, b) => b.count - a.count || compareCodeUnits(a.ruleId, b.ruleId)).slice(0, maxRules),
    densityIssues: crowded.sort((a, b) => b.hits - a.hits || compareCodeUnits(a.ruleId, b.ruleId)).slice(0, maxRules),
    truncated: rules.length > maxRules || crowded.length > maxRules,
  };
}

function namesRule(item: Record<string, unknown>): item is Record<string, unknown> & { ruleId: string } {
  return isFilledText(item.ruleId);
}

function excerptOf(text: string): string {
  return truncateChars(text.trim().replace(/\s+/g, " "), LINT_L2_FINDING_LIMITS.excerptChars);
}

/** Whether the program itself has hit what the reviewer says it took from the lint report. */
export function isLintSourceMechanicallyConfirmed(finding: Record<string, unknown>, lintReport: unknown): boolean {
  const quote = withoutSpaces(finding.quote);
  const subClass = trimmed(finding.subClass);
  const isRule = (ruleId: unknown) => subClass !== "" && ruleId === subClass;
  const isQuoted = (text: unknown) => {
    const hit = withoutSpaces(text);
    return hit !== "" && quote !== "" && (hit.includes(quote) || quote.includes(hit));
  };
  const { issues, densityIssues } = recordOf(lintReport) ?? {};
  return (
    recordsIn(issues).some(
      ({ ruleId, match, context }) => isRule(ruleId) || isQuoted(match) || isQuoted(recordOf(context)?.current),
    ) || recordsIn(densityIssues).some(({ ruleId, samples }) => isRule(ruleId) || textsIn(samples).some(isQuoted))
  );
}

function withoutSpaces(text: unknown): string {
  return typeof text === "string" ? text.replace(/\s+/g, "") : "";
}
