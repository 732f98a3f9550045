import type { SceneGraphIssue } from "@tessary/shared-contracts";
import { useEffect, useMemo, useRef, useState } from "react";
import { Button } from "../../kit/button";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { isProjectRunActive } from "../../store/agent/run-records";
import { proposedIssues } from "../../store/creative-fields/proposed-structure";
import { insightDismissKey } from "../../store/insights/insights-slice";
import { useAppStore } from "../../store/use-app-store";
import { InsightCard } from "../cards/insight-card";
import { insightCodeLabel } from "../cards/insight-labels";
import { SeverityBadges } from "./issue-badges";
import styles from "./patch-review-issues.module.css";
import { countBySeverity } from "./structure-issues";

/** The text that names the check as the finder, and the beginning of the keys by which its findings are dismissed. */
const SOURCE_KEY = "agent.insight.sourceStructure";

const NO_ISSUES: readonly SceneGraphIssue[] = [];

/** A long story can have thousands of issues. Further cards are drawn when the author has scrolled to the last one. */
const CARDS_AT_ONCE = 30;

/** What the proposed scene graph would break, with ways to mend it before or after it is applied. */
export function PatchReviewIssues({ sessionId }: { sessionId: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const issues = useAppStore(({ pendingPatchBySession, creativeFields }) => {
    const entry = pendingPatchBySession[sessionId];
    return entry ? proposedIssues(creativeFields.scene_graph, entry.patch.patches) : NO_ISSUES;
  });
  const dismissed = useAppStore((state) => state.dismissed);
  const shown = useMemo(
    () => [...issues.entries()].filter(([, { message }]) => !dismissed[dismissKey(message)]),
    [issues, dismissed],
  );
  const [drawn, setDrawn] = useState(CARDS_AT_ONCE);
  if (shown.length === 0) return null;
  const title = t("agent.patchIssuesTitle");
  return (
    <section className={styles.issues} aria-label={title}>
      <header>
        <h3>{title}</h3>
        <SeverityBadges counts={countBySeverity(issues)} />
      </header>
      {shown.slice(0, drawn).map(([at, issue]) => (
        <IssueCard key={at} issue={issue} t={t} />
      ))}
      {drawn < shown.length && <End key={drawn} onSeen={() => setDrawn(drawn + CARDS_AT_ONCE)} />}
    </section>
  );
}

function End({ onSeen }: { onSeen: () => void }) {
  const mark = useRef<HTMLDivElement>(null);
  const latestOnSeen = useRef(onSeen);
  useEffect(() => {
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && latestOnSeen.current());
    if (mark.current) observer.observe(mark.current);
    return () => observer.disconnect();
  }, []);
  return <div ref={mark} />;
}

const dismissKey = (message: string) => insightDismissKey(SOURCE_KEY, message);

function IssueCard({ issue, t }: { issue: SceneGraphIssue; t: Lookup }) {
  const isRunning = useAppStore(isProjectRunActive);
  const { code, severity, message, targets, suggestion } = issue;
  const { sendAgentMessage, dismissInsight, presetDraft, setFocusIssueTargets, setActivePage } = useAppStore.getState();
  /** With the suggestion, where the check has one. */
  const request = (key: string) =>
    suggestion ? t(`${key}WithSuggestion`, { message, suggestion }) : t(key, { message });
  return (
    <InsightCard
      title={message}
      severity={severity}
      source={SOURCE_KEY}
      dimension={insightCodeLabel(code, t)}
      applyLabel="agent.insight.askLeader"
      applyDisabled={isRunning}
      onApply={() => void sendAgentMessage(request("agent.insight.applyFixPrompt"))}
      onIgnore={() => dismissInsight(dismissKey(message))}
    >
      {suggestion && <p>→ {suggestion}</p>}
      {targets.length > 0 && (
        <p className={styles.targets}>
          {t("agent.insight.targetsLabel")}
          {[...new Set(targets.map(({ kind, id }) => `${kind}:${id}`))].map((target) => (
            <code key={target}>{target}</code>
          ))}
        </p>
      )}
      <div className={styles.actions}>
        <Button
          small
          onClick={() => {
            setFocusIssueTargets(targets);
            setActivePage("structure");
          }}
        >
          {t("agent.patchIssuesFixInTimeline")}
        </Button>
        <Button small onClick={() => presetDraft(request("agent.insight.applyFixPreset"))}>
          {t("agent.insight.applyAndSupplement")}
        </Button>
      </div>
    </InsightCard>
  );
}
