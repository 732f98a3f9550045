import { isFilledText, recordOf } from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../../kit/button";
import { Icon, type IconName } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { toolLabel } from "../labels/tool-label";
import { type ToolResultView, toolIdOf } from "../labels/tool-summary";
import { type ChapterDiff, EMPTY_PENDING_DIFFS, type PassageDiff, type PendingDiff } from "../records";
import styles from "./card.module.css";
import { SideBySideDiff } from "./side-by-side-diff";

/** A change that a tool made or proposes, while it waits for the author and afterwards. */
export function DiffCard({ result }: { result: ToolResultView }) {
  const metadata = recordOf(result.metadata) ?? {};
  return metadata.type === "passage" ? (
    <PassageDiffCard metadata={metadata} />
  ) : (
    <FileDiffCard result={result} metadata={metadata} />
  );
}

const usePendingDiffs = () =>
  useAppStore(({ agentSessionId, pendingDiffsBySession: pending }) =>
    agentSessionId ? (pending[agentSessionId] ?? EMPTY_PENDING_DIFFS) : EMPTY_PENDING_DIFFS,
  );

function PassageDiffCard({ metadata }: { metadata: Record<string, unknown> }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const diff = usePendingDiffs().find((diff): diff is PassageDiff => isSamePassage(diff, metadata));
  const label = [metadata.filePath, metadata.chapterId].find(isFilledText) ?? t("agent.passageReview");
  if (!diff) return <SettledCard icon="format_quote" name={label} status={`✓ ${t("agent.resolved")}`} />;
  return (
    <section className={styles.card}>
      <header className={styles.head}>
        <Icon name="format_quote" small />
        <span className={styles.name} title={label}>{`${t("agent.passageReview")} · ${label}`}</span>
      </header>
      <SideBySideDiff
        diff={diff}
        className={styles.whole}
        fileName=""
        oldContent={diff.originalText}
        onClose={stayOpen}
      />
    </section>
  );
}

/** A passage is always shown until it is answered. */
const stayOpen = () => undefined;

const isSamePassage = (
  diff: PendingDiff,
  { originalText, replacement, chapterId, filePath }: Record<string, unknown>,
) =>
  diff.kind === "passage" &&
  diff.originalText === originalText &&
  diff.replacement === replacement &&
  diff.chapterId === chapterId &&
  diff.filePath === filePath;

function FileDiffCard({ result, metadata }: { result: ToolResultView; metadata: Record<string, unknown> }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const mode = useAppStore((state) => state.agentMode);
  const diff = usePendingDiffs().find((diff): diff is ChapterDiff => isSameWrite(diff, result, metadata));
  const isProposed = useIsProposed(metadata);
  const [isExpanded, setExpanded] = useState(false);
  const name = isFilledText(metadata.fileName) ? metadata.fileName : toolLabel(toolIdOf(result), t) || "file";
  if (isProposed) {
    return <SettledCard icon="edit_document" name={name} status={t("agent.badgeAwaitingReview")} outcome="waiting" />;
  }
  if (mode === "readonly") return <SettledCard icon="edit_document" name={name} status="—" />;
  if (mode === "auto") return <SettledCard icon="edit_document" name={name} status={`✓ ${t("agent.applied")}`} />;

  const showsDiff = diff !== undefined && isExpanded;
  return (
    <>
      <section className={styles.card}>
        <header className={styles.head}>
          <Icon name="edit_document" small />
          <span className={styles.name} title={name}>
            {name}
          </span>
          {diff ? (
            <IconButton
              icon={isExpanded ? "collapse_all" : "compare"}
              label="Side-by-side diff"
              aria-expanded={isExpanded}
              className={styles.status}
              onClick={() => setExpanded(!isExpanded)}
            />
          ) : (
            <span className={styles.status}>✓ {t("agent.resolved")}</span>
          )}
        </header>
        {!showsDiff && (isFilledText(result.output) || diff) && (
          <div className={styles.content}>
            {isFilledText(result.output) && <p className={styles.output}>{result.output}</p>}
            {diff && <Answers diff={diff} />}
          </div>
        )}
      </section>
      {showsDiff && (
        <SideBySideDiff diff={diff} oldContent={diff.previousContent ?? ""} onClose={() => setExpanded(false)} />
      )}
    </>
  );
}

/** A change of the plan waits beside the composer, whatever the mode. */
const useIsProposed = ({ type, field }: Record<string, unknown>): boolean =>
  useAppStore(({ agentSessionId, pendingPatchBySession }) => {
    if (type !== "field_patch" || !agentSessionId) return false;
    return pendingPatchBySession[agentSessionId]?.patch.patches.some((patch) => patch.field === field) ?? false;
  });

const isSameWrite = (diff: PendingDiff, { toolCallId }: ToolResultView, { fileName }: Record<string, unknown>) =>
  diff.kind === "chapter" &&
  (toolCallId && diff.toolCallId ? toolCallId === diff.toolCallId : diff.fileName === fileName);

function Answers({ diff }: { diff: ChapterDiff }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const sessionId = useAppStore((state) => state.agentSessionId) ?? "";
  const { acceptDiff, rejectDiff } = useAppStore.getState();
  return (
    <div className={styles.answers}>
      <Button small onClick={() => void acceptDiff(sessionId, diff.id)}>
        {t("agent.accept")}
      </Button>
      <Button small onClick={() => void rejectDiff(sessionId, diff.id)}>
        {t("agent.reject")}
      </Button>
    </div>
  );
}

interface SettledCardProps {
  icon: IconName;
  name: string;
  status: string;
  outcome?: "waiting";
}

function SettledCard({ icon, name, status, outcome }: SettledCardProps) {
  return (
    <section className={styles.card}>
      <header className={styles.head}>
        <Icon name={icon} small />
        <span className={styles.name} title={name}>
          {name}
        </span>
        <span className={styles.status} data-outcome={outcome}>
          {status}
        </span>
      </header>
    </section>
  );
}
