/*
 * Lists the problems found in the scene graph that a session's waiting patches would produce, with
 * a card for each one not dismissed. The store supplies the present graph and the patches,
 * proposedStructure turns them into a proposed graph and its issues, and that graph also gives the
 * names of the scenes an issue points at. Cards are drawn in batches, and a marker after the last
 * one asks for more when it comes into view. From a card the author can ask the agent for a fix,
 * prepare a draft, dismiss the issue or go to the structure page.
 */
import type { SceneGraphIssue } from "@tessary/shared-contracts";
import { useEffect, useMemo, useRef, useState } from "react";
import { Button } from "../../kit/button";
import { toldText } from "../../locales/told-text";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { isProjectRunActive } from "../../store/agent/run-records";
import { proposedStructure } from "../../store/creative-fields/proposed-structure";
import { insightDismissKey } from "../../store/insights/insights-slice";
import { useAppStore } from "../../store/use-app-store";
import { InsightCard } from "../cards/insight-card";
import { insightCodeLabel } from "../cards/insight-labels";
import { SeverityBadges } from "./issue-badges";
import styles from "./patch-review-issues.module.css";
import { namesById } from "./plan-changes";
import { countBySeverity } from "./structure-issues";

/** The text that names the check as the finder, and the beginning of the keys by which its findings are dismissed. */
const SOURCE_KEY = "agent.insight.sourceStructure";

/**
 * One shared object, so that a session without patches yields the same `issues` on each render and
 * the memos below are not computed again.
 */
const NOTHING_PROPOSED: ReturnType<typeof proposedStructure> = { issues: [] };

/** A long story can have thousands of issues. Further cards are drawn when the author has scrolled to the last one. */
const CARDS_AT_ONCE = 30;

/** What the proposed scene graph would break, with ways to mend it before or after it is applied. */
export function PatchReviewIssues({ sessionId }: { sessionId: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { graph, issues } = useAppStore(({ pendingPatchBySession, creativeFields }) => {
    const entry = pendingPatchBySession[sessionId];
    return entry ? proposedStructure(creativeFields.scene_graph, entry.patch.patches) : NOTHING_PROPOSED;
  });
  const names = useMemo(() => namesById(graph), [graph]);
  const dismissed = useAppStore((state) => state.dismissed);
  // Each issue keeps its place in the full list as its key. When the first of three is dismissed,
  // the others stay 1 and 2 and their cards keep their state. The badges count the full list,
  // dismissed issues included.
  const shown = useMemo(
    () => [...issues.entries()].filter(([, { message }]) => !dismissed[dismissKey(message)]),
    [issues, dismissed],
  );
  const [drawn, setDrawn] = useState(CARDS_AT_ONCE);
  // Must stay below the hooks, which React needs to run in the same order on each render.
  if (shown.length === 0) return null;
  const title = t("agent.patchIssuesTitle");
  return (
    <section className={styles.issues} aria-label={title}>
      <header>
        <h3>{title}</h3>
        <SeverityBadges counts={countBySeverity(issues)} />
      </header>
      {shown.slice(0, drawn).map(([at, issue]) => (
        <IssueCard key={at} issue={issue} names={names} t={t} />
      ))}
      {drawn < shown.length && <End key={drawn} onSeen={() => setDrawn(drawn + CARDS_AT_ONCE)} />}
    </section>
  );
}

/**
 * Calls onSeen when its empty div scrolls into view. The parent gives it `drawn` as key, so each
 * batch mounts a new marker with a new observer, which reports at once if the marker is still in
 * view. That also keeps the first onSeen held in the ref correct. With 70 issues, `drawn` goes 30,
 * 60, 90, and at 90 the marker is no longer rendered.
 */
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

/**
 * Built from the message as the check gives it, not from its translation, so a dismissal outlasts
 * a change of language.
 */
const dismissKey = (message: string) => insightDismissKey(SOURCE_KEY, message);

interface IssueCardProps {
  issue: SceneGraphIssue;
  /** What the author calls the scenes and lines, by their ids. */
  names: ReadonlyMap<string, string>;
  t: Lookup;
}

function IssueCard({ issue, names, t }: IssueCardProps) {
  const isRunning = useAppStore(isProjectRunActive);
  const { code, severity, message, targets } = issue;
  // Text that toldText has no words for is shown as it stands.
  const inWindow = (text: string) => toldText(text, t) ?? text;
  const suggestion = issue.suggestion && inWindow(issue.suggestion);
  // Targets without a known name drop out, and a name shared by two targets appears once, which
  // also keeps the span keys unique.
  const named = [...new Set(targets.flatMap(({ id }) => names.get(id) ?? []))];
  const { sendAgentMessage, dismissInsight, presetDraft, setFocusIssueTargets, setActivePage } = useAppStore.getState();
  /** With the suggestion, where the check has one. */
  const request = (key: string) =>
    suggestion ? t(`${key}WithSuggestion`, { message, suggestion }) : t(key, { message });
  return (
    <InsightCard
      title={inWindow(message)}
      severity={severity}
      source={SOURCE_KEY}
      dimension={insightCodeLabel(code, t)}
      applyLabel="agent.insight.askLeader"
      applyDisabled={isRunning}
      onApply={() => void sendAgentMessage(request("agent.insight.applyFixPrompt"))}
      onIgnore={() => dismissInsight(dismissKey(message))}
    >
      {suggestion && <p>→ {suggestion}</p>}
      {named.length > 0 && (
        <p className={styles.targets}>
          {t("agent.insight.targetsLabel")}
          {named.map((name) => (
            <span key={name}>{name}</span>
          ))}
        </p>
      )}
      <div className={styles.actions}>
        <Button
          small
          onClick={() => {
            // Stored before the page changes, so that the structure page finds the targets already
            // set.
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
