/*
 * Shows the results of one step's tool calls, grouped by card. `ToolMessage` reads each result's
 * proposal status from the store, lets `sortResults` hold back the patches that still wait, and
 * draws the groups in a fixed order: drafts, findings, patches, diffs and last the plain steps,
 * which fold together when there are several. Statuses belong to results by position, so both
 * lists must stem from the same array.
 */
import { useShallow } from "zustand/react/shallow";
import { useI18n } from "../../locales/use-i18n";
import { proposalStatus } from "../../store/proposals/proposal-status";
import { useAppStore } from "../../store/use-app-store";
import { outcomeOf } from "../cards/card-outcome";
import { Collapsible } from "../cards/collapsible";
import { DiffCard } from "../cards/diff-card";
import { DispatchDraftCard } from "../cards/dispatch-draft";
import { AuthorProfilePatchCard, SettingMdPatchCard } from "../cards/patch-card";
import { extractAuthorProfilePatch, extractSettingMdPatch } from "../cards/result-contents";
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
  const results: readonly ToolResultView[] = message.toolResults ?? NO_RESULTS;
  // Message id and call id together name a proposal; the status lookup and the diff card must use
  // the same pair.
  const originOf = ({ toolCallId = "" }: ToolResultView) => ({ messageId: message.id, callId: toolCallId });
  // The selector builds a new array at every call. `useShallow` hands back the former one while
  // its entries are equal; without it each change of the store would look like a new value.
  const statuses = useAppStore(
    useShallow((state) => results.map((result) => proposalStatus(state, state.agentSessionId ?? "", originOf(result)))),
  );
  // Looks the result up by identity, so it works only for the objects in `results`, not for
  // copies.
  const statusOf = (result: ToolResultView) => statuses[results.indexOf(result)];
  const child = parseChildTag(message.content);
  const isOverBridge = useAgyBridgeLaneActive() && !child;
  const sorted = sortResults(results, (result) => statusOf(result) === "waiting");
  const { drafts, findings, settingPatches, profilePatches, diffs, steps } = sorted;
  // Waiting patches and results with the card "none" are in no group, so a step of only those
  // disappears. A child's step stays, for its badge.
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
      {settingPatches.map((result, at) => {
        // The groups carry results, not patches, so the patch is extracted again. `cardOf` has
        // already found one, and the check before the card satisfies the type.
        const patch = extractSettingMdPatch(result.metadata);
        const outcome = outcomeOf(result, statusOf(result));
        return patch && <SettingMdPatchCard key={keyOf(result, at)} patch={patch} outcome={outcome} />;
      })}
      {profilePatches.map((result, at) => {
        const patch = extractAuthorProfilePatch(result.metadata);
        const outcome = outcomeOf(result, statusOf(result));
        return patch && <AuthorProfilePatchCard key={keyOf(result, at)} patch={patch} outcome={outcome} />;
      })}
      {diffs.map((result, at) => (
        <DiffCard
          key={keyOf(result, at)}
          result={result}
          origin={originOf(result)}
          outcome={outcomeOf(result, statusOf(result))}
        />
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

/**
 * The position within the group keeps keys distinct where call ids are missing or repeated: the
 * first result of call c1 gets `c1-0`.
 */
const keyOf = ({ toolCallId }: ToolResultView, at: number): string => `${toolCallId ?? ""}-${at}`;
