/*
 * Renders a guard report whose shape is not known in advance: a summary, a diff of the passage
 * before and after, and one card per finding that passes the shared filter. Each part is checked
 * on its own, so a report that lacks one still shows the rest.
 */
import { filterValidFindings, GUARD_DRIFT_PATTERN_LABELS_ZH } from "@tessary/shared-contracts";
import { InsightCard } from "../../agent-panel/cards/insight-card";
import { SideBySideDiff } from "../../agent-panel/cards/side-by-side-diff";
import type { Lookup } from "../../locales/translate";
import card from "./review-card.module.css";

/** What the guard has against a revised passage, beside both its texts. */
export function GuardReport({ report, t }: { report: Record<string, unknown>; t: Lookup }) {
  // These values are unknown until checked below. An empty summary is left out, while the diff
  // needs only that both texts are strings, so a passage that was or became empty is still
  // compared.
  const { summary, beforeText, afterText } = report;
  const findings = filterValidFindings(report.findings);
  return (
    <section className={card.part} aria-label={t("agent.reviewStageRevisionGuard")}>
      <h3>{t("agent.reviewStageRevisionGuard")}</h3>
      <p>{t("agent.guardCardHint")}</p>
      {typeof summary === "string" && summary && <p>{summary}</p>}
      {typeof beforeText === "string" && typeof afterText === "string" && (
        <SideBySideDiff
          readonly
          fileName={t("agent.guardPassageLabel")}
          oldContent={beforeText}
          newContent={afterText}
          leftLabel={t("agent.guardBeforeLabel")}
          rightLabel={t("agent.guardAfterLabel")}
        />
      )}
      <p className={card.hint}>{t("agent.guardAnchorNote")}</p>
      <h3>{t("agent.guardFindingsLabel")}</h3>
      {findings.length === 0 && <p className={card.hint}>{t("agent.guardNoFindings")}</p>}
      {findings.map(({ pattern, violatedScope, evidence: { before, after, explanation } }, at) => (
        <InsightCard
          // biome-ignore lint/suspicious/noArrayIndexKey: findings are known by their places
          key={at}
          title={`${labelOf(pattern)}：${violatedScope}`}
          source="agent.insight.sourceRevisionGuard"
          dimension={pattern}
          grounding={{ before, after }}
        >
          {explanation && <p>{explanation}</p>}
        </InsightCard>
      ))}
    </section>
  );
}

/**
 * Looks only at the table's own keys, so a pattern named "toString" does not pick up an inherited
 * function. An unlisted pattern is shown as it stands.
 */
const labelOf = (pattern: string): string =>
  Object.hasOwn(GUARD_DRIFT_PATTERN_LABELS_ZH, pattern) ? (GUARD_DRIFT_PATTERN_LABELS_ZH[pattern] ?? pattern) : pattern;
