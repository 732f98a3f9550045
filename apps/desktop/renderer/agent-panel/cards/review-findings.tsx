/*
 * Shows the findings of a reader audit that a tool result carries, each as an insight card with
 * its actions. Findings that were dismissed are left out, and with none remaining the whole card
 * disappears. The message list decides whether a later message brought newer findings for the
 * chapter; if so, the card is marked and its actions are disabled. Applying sends the agent a
 * prompt at once, the additional button hands one over as a draft, and ignoring stores the key by
 * which the finding is filtered out.
 */
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { isProjectRunActive } from "../../store/agent/run-records";
import { insightDismissKey } from "../../store/insights/insights-slice";
import { useAppStore } from "../../store/use-app-store";
import { toolIcon, toolLabel } from "../labels/tool-label";
import { answerText, type ToolResultView, toolIdOf } from "../labels/tool-summary";
import { settledMessages } from "../settled-messages";
import styles from "./card.module.css";
import { InsightCard } from "./insight-card";
import { findingKind, toInsightSeverity } from "./insight-labels";
import { isLatestFindingsForChapter } from "./latest-findings";
import { extractReaderAuditFindings, type ReaderAuditFinding } from "./result-contents";

const SOURCE = "agent.insight.sourceReaderAudit";

const ROUTES: ReadonlyMap<string, string> = new Map([
  ["auto_revise", "agent.insight.routeAutoRevise"],
  ["escalate_user", "agent.insight.routeEscalate"],
]);

/**
 * Built from the explanation and the quote, without message or chapter. A dismissed finding
 * therefore stays hidden when a later result brings the same two texts, and a changed wording
 * makes it appear again.
 */
const dismissKeyOf = ({ explanation, quote }: ReaderAuditFinding): string =>
  insightDismissKey(SOURCE, explanation, quote);

interface ReviewFindingsCardProps {
  /** The tool message that carries the result. */
  messageId: string;
  result: ToolResultView;
}

/** What a reader's review found in a chapter. A later review of the chapter makes it a mere record. */
export function ReviewFindingsCard({ messageId, result }: ReviewFindingsCardProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const findings = extractReaderAuditFindings(result.metadata);
  const chapterId = findings?.chapterId;
  // The selector returns a boolean, so new messages alone do not draw the card again unless the
  // answer flips. Findings without a chapter are not looked up and stay current.
  const isStale = useAppStore(
    ({ agentMessages }) =>
      chapterId !== undefined && !isLatestFindingsForChapter(settledMessages(agentMessages), messageId, chapterId),
  );
  const dismissed = useAppStore((state) => state.dismissed);
  const items = findings?.items.filter((item) => !dismissed[dismissKeyOf(item)]) ?? [];
  // Has to stand below the hooks: React needs the same hooks in the same order on each render,
  // also when the last finding has just been dismissed.
  if (!findings || items.length === 0) return null;

  const toolId = toolIdOf(result);
  // A route without a text of its own appears on the badge as it came, and an empty one gets no
  // badge.
  const routeKey = ROUTES.get(findings.route);
  const answer = answerText(result, t);
  return (
    <section className={styles.card} data-stale={isStale || undefined}>
      <header className={styles.head}>
        <Icon name={toolIcon(toolId)} small />
        <span className={styles.name}>{toolLabel(toolId, t)}</span>
        {findings.route && <Badge>{routeKey ? t(routeKey) : findings.route}</Badge>}
        {isStale && <Badge tone="warning">{t("agent.insight.staleBadge")}</Badge>}
      </header>
      <div className={styles.content}>
        {items.map((item) => (
          <Finding key={dismissKeyOf(item)} item={item} isStale={isStale} t={t} />
        ))}
        {answer && <p className={styles.output}>{answer}</p>}
      </div>
    </section>
  );
}

function Finding({ item, isStale, t }: { item: ReaderAuditFinding; isStale: boolean; t: Lookup }) {
  // Blocks applying, which would send a message during the run. Ignoring and drafting stay
  // possible, as they depend on staleness alone.
  const isBusy = useAppStore(isProjectRunActive);
  const { sendAgentMessage, dismissInsight, presetDraft } = useAppStore.getState();
  const { explanation, severity, subClass, quote, location } = item;
  const words = { quote, explanation };
  return (
    <InsightCard
      title={explanation}
      severity={toInsightSeverity(severity)}
      source={SOURCE}
      dimension={findingKind(subClass, t)}
      grounding={{ ...(quote && { quote }), ...(location && { location }) }}
      applyDisabled={isBusy || isStale}
      ignoreDisabled={isStale}
      onApply={() => void sendAgentMessage(t("agent.insight.applyFindingPrompt", words))}
      onIgnore={() => dismissInsight(dismissKeyOf(item))}
    >
      <Button small disabled={isStale} onClick={() => presetDraft(t("agent.insight.applyFindingPreset", words))}>
        {t("agent.insight.applyAndSupplement")}
      </Button>
    </InsightCard>
  );
}
