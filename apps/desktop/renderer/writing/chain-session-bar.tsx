/*
 * Draws a labelled row of chips, one for each entry that projectChainChips derives from the
 * store's runs, reviews and chapters, and nothing when there are none. Pressing a chip writes its
 * session id to the store; which chip looks pressed depends on observedChainId, which the parent
 * passes in.
 */
import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { getSessionProject } from "../agent-panel/events/session-memory";
import { Badge } from "../kit/badge";
import { FilterChip } from "../kit/chip";
import { Tooltip } from "../kit/tooltip";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./chain-session-bar.module.css";
import { projectChainChips } from "./run-chips";
import { useWaitingSessions } from "./use-waiting-chapters";

/** Chooses which of the project's chapter runs the page follows. */
export function ChainSessionBar({ observedChainId }: { observedChainId: string | null }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // The selector builds a new object on each call. The shallow comparison returns the previous one
  // while its five members are unchanged, which avoids needless redraws and keeps the memo below
  // valid.
  const input = useAppStore(
    useShallow((state) => ({
      projectPath: state.currentProject?.path,
      chainRunBySession: state.chainRunBySession,
      pausedReviewBySession: state.pausedReviewBySession,
      reviewResumingBySession: state.reviewResumingBySession,
      novelChapters: state.novelChapters,
    })),
  );
  const offering = useWaitingSessions(input.projectPath);
  const chips = useMemo(
    () => projectChainChips({ ...input, offering, sessionProjects: getSessionProject }),
    [input, offering],
  );
  // Stands after the hooks, so that their order is the same with and without chips.
  if (chips.length === 0) return null;
  const label = t("writing.chains.label");
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a look and a layout of its own
    <div className={styles.bar} role="group" aria-label={label}>
      <span>{label}</span>
      {chips.map(({ sessionId, status, awaitingReview, chapterNumber, draftTitle }) => {
        // Serves as the tooltip of each chip and, in some, as small text inside. A waiting review
        // shows its badge in place of that text, and a running chip without a review shows
        // neither.
        const statusText = t(`writing.run.status.${status}`);
        return (
          <Tooltip key={sessionId} label={statusText} placement="bottom">
            <span data-status={status}>
              <FilterChip
                pressed={sessionId === observedChainId}
                onPress={() => useAppStore.getState().setSelectedChainSessionId(sessionId)}
              >
                {chapterNumber === null
                  ? (draftTitle ?? t("writing.run.fallbackTitle"))
                  : t("writing.chip.chapter", { n: chapterNumber })}
                {awaitingReview && <Badge tone="author">{t("writing.chip.badge")}</Badge>}
                {!awaitingReview && status !== "running" && <small>{statusText}</small>}
              </FilterChip>
            </span>
          </Tooltip>
        );
      })}
    </div>
  );
}
