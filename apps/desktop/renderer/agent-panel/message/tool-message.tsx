import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { Collapsible } from "../cards/collapsible";
import { DiffCard } from "../cards/diff-card";
import { DispatchDraftCard } from "../cards/dispatch-draft";
import { AuthorProfilePatchCard, SettingMdPatchCard } from "../cards/patch-card";
import { ReviewFindingsCard } from "../cards/review-findings";
import { AgentToolCard } from "../cards/tool-card";
import { parseChildTag } from "../events/child-tag";
import type { ToolResultView } from "../labels/tool-summary";
import type { AgentMessage } from "../records";
import { useAgyBridgeLaneActive } from "./bridge-lane";
import { ChildBadge } from "./child-badge";
import styles from "./message.module.css";
import { sortResults } from "./sort-results";

const NO_RESULTS: readonly ToolResultView[] = [];

/** What the tools of one step did. Nothing, when none of it concerns the author. */
export function ToolMessage({ message }: { message: AgentMessage }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const settings = useAppStore((state) => state.resolvedSettingMdPatches);
  const profiles = useAppStore((state) => state.resolvedAuthorProfilePatches);
  const child = parseChildTag(message.content);
  const isOverBridge = useAgyBridgeLaneActive() && !child;
  const sorted = sortResults(message.toolResults ?? NO_RESULTS, { settings, profiles });
  const { drafts, findings, settingPatches, profilePatches, diffs, steps } = sorted;
  if (!child && Object.values(sorted).every((results) => results.length === 0)) return null;

  const stepCards = steps.map((result, at) => (
    <AgentToolCard key={keyOf(result, at)} result={result} bridge={isOverBridge} />
  ));
  return (
    <article className={styles.message}>
      {child && (
        <div className={styles.from}>
          <ChildBadge {...child} t={t} />
        </div>
      )}
      {drafts.map((result, at) => (
        <DispatchDraftCard key={keyOf(result, at)} result={result} />
      ))}
      {findings.map((result, at) => (
        <ReviewFindingsCard key={keyOf(result, at)} messageId={message.id} result={result} />
      ))}
      {settingPatches.map((result, at) => (
        <SettingMdPatchCard key={keyOf(result, at)} result={result} />
      ))}
      {profilePatches.map((result, at) => (
        <AuthorProfilePatchCard key={keyOf(result, at)} result={result} />
      ))}
      {diffs.map((result, at) => (
        <DiffCard key={keyOf(result, at)} result={result} />
      ))}
      {steps.length > 1 ? (
        <Collapsible
          className={styles.steps}
          defaultOpen
          chevron="start"
          icons={{ open: "expand_more", closed: "chevron_right" }}
          header={
            <>
              <span>{t("agent.workSteps")}</span>
              <span>{t("agent.workStepsCount", { count: steps.length })}</span>
            </>
          }
        >
          {stepCards}
        </Collapsible>
      ) : (
        stepCards
      )}
    </article>
  );
}

const keyOf = ({ toolCallId }: ToolResultView, at: number): string => `${toolCallId ?? ""}-${at}`;
