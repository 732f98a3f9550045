/*
 * Decides how the change of one tool call appears in the conversation, and draws it. `DiffCard`
 * searches the pending diffs of the current session for the one that came from this call. If it
 * finds one, the author sees the passage in full or a file card that can be expanded and answered;
 * otherwise a settled card shows the outcome. Answers go to the store, and once the diff leaves
 * the pending list the selector finds nothing and the card turns into the settled form by itself.
 */
import { isFilledText, type ProposalOrigin, recordOf } from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../../kit/button";
import { Icon, type IconName } from "../../kit/icon";
import { IconButton } from "../../kit/icon-button";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { toolLabel } from "../labels/tool-label";
import { answerText, type ToolResultView, toolIdOf } from "../labels/tool-summary";
import { type ChapterDiff, EMPTY_PENDING_DIFFS, type PassageDiff, type TextDiff } from "../records";
import styles from "./card.module.css";
import { type CardOutcome, OutcomeMark } from "./card-outcome";
import { SideBySideDiff } from "./side-by-side-diff";

interface DiffCardProps {
  result: ToolResultView;
  /**
   * Links the result to its pending diff.
   */
  origin: ProposalOrigin;
  /**
   * Shown only when no pending diff is found; until then the diff itself decides what is drawn.
   */
  outcome: CardOutcome;
}

/** A change that a tool made or proposes, while it waits for the author and afterwards. */
export function DiffCard({ result, origin, outcome }: DiffCardProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Returns the stored object itself or undefined, so the card is redrawn when its own diff
  // changes and not for changes elsewhere in the store. The type guard is what lets `kind` tell
  // the two card types apart below.
  const diff = useAppStore(({ agentSessionId, pendingDiffsBySession: pending }) =>
    (pending[agentSessionId ?? ""] ?? EMPTY_PENDING_DIFFS).find(
      (candidate): candidate is TextDiff => isTextDiff(candidate.kind) && isSameCall(candidate.origin, origin),
    ),
  );
  const metadata = recordOf(result.metadata) ?? {};
  const isPassage = metadata.type === "passage";
  // The first usable name wins. A passage with no file path but the chapter id "7" is called "7",
  // and with neither it gets the translated title. Any other change takes its file name, then the
  // label of its tool, and in the end "file".
  const name = isPassage
    ? ([metadata.filePath, metadata.chapterId].find(isFilledText) ?? t("agent.passageReview"))
    : isFilledText(metadata.fileName)
      ? metadata.fileName
      : toolLabel(toolIdOf(result), t) || "file";
  if (diff?.kind === "passage") return <PassageDiffCard diff={diff} name={name} />;
  if (diff) return <FileDiffCard diff={diff} name={name} output={answerText(result, t)} />;
  // The tool's answer is passed on only for "done"; for every other outcome the mark has to speak
  // alone.
  return (
    <SettledCard
      icon={isPassage ? "format_quote" : "edit_document"}
      name={name}
      outcome={outcome}
      output={outcome === "done" ? answerText(result, t) : undefined}
    />
  );
}

/**
 * The pending list may hold other kinds, which this card cannot draw; a call with only such a diff
 * gets the settled card.
 */
const isTextDiff = (kind: string): boolean => kind === "passage" || kind === "chapter";

/**
 * Both ids have to agree, since one message can contain several calls. A diff without an origin
 * matches none, because the optional access gives undefined.
 */
const isSameCall = (one: ProposalOrigin | undefined, other: ProposalOrigin): boolean =>
  one?.messageId === other.messageId && one.callId === other.callId;

/**
 * Has no state of its own: the whole diff is drawn at once, and a request to close it is ignored.
 */
function PassageDiffCard({ diff, name }: { diff: PassageDiff; name: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <section className={styles.card}>
      <header className={styles.head}>
        <Icon name="format_quote" small />
        <span className={styles.name} title={name}>{`${t("agent.passageReview")} · ${name}`}</span>
      </header>
      <SideBySideDiff
        startsUnified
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

/**
 * Starts as a short card with the tool's answer and the two buttons. Expanding replaces that
 * content with the full diff below the card, so the buttons here are gone until it is closed
 * again. Where no previous content is known, the new text is compared with an empty one.
 */
function FileDiffCard({ diff, name, output }: { diff: ChapterDiff; name: string; output: unknown }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isExpanded, setExpanded] = useState(false);
  return (
    <>
      <section className={styles.card}>
        <header className={styles.head}>
          <Icon name="edit_document" small />
          <span className={styles.name} title={name}>
            {name}
          </span>
          <IconButton
            icon={isExpanded ? "collapse_all" : "compare"}
            label={t("agent.diffViewSplit")}
            aria-expanded={isExpanded}
            className={styles.status}
            onClick={() => setExpanded(!isExpanded)}
          />
        </header>
        {!isExpanded && (
          <div className={styles.content}>
            {isFilledText(output) && <p className={styles.output}>{output}</p>}
            <Answers diff={diff} />
          </div>
        )}
      </section>
      {isExpanded && (
        <SideBySideDiff
          startsUnified
          diff={diff}
          oldContent={diff.previousContent ?? ""}
          onClose={() => setExpanded(false)}
        />
      )}
    </>
  );
}

/**
 * The buttons do not change the card themselves. It changes when the store drops the diff from the
 * pending list.
 */
function Answers({ diff }: { diff: ChapterDiff }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Falls back in the same way as the lookup in `DiffCard`, so an answer goes to the session in
  // which the diff was found.
  const sessionId = useAppStore((state) => state.agentSessionId) ?? "";
  // Read once for each drawing, without a subscription, as only the actions are needed. Their
  // promises are not awaited, so nothing here reacts to a failure.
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
  outcome: CardOutcome;
  /**
   * Comes from the tool and can be anything; it is drawn only if it proves to be filled text.
   */
  output: unknown;
}

/**
 * Offers nothing to press, because there is no pending diff left to answer. Without usable output
 * only the header remains.
 */
function SettledCard({ icon, name, outcome, output }: SettledCardProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <section className={styles.card}>
      <header className={styles.head}>
        <Icon name={icon} small />
        <span className={styles.name} title={name}>
          {name}
        </span>
        <OutcomeMark outcome={outcome} t={t} />
      </header>
      {isFilledText(output) && (
        <div className={styles.content}>
          <p className={styles.output}>{output}</p>
        </div>
      )}
    </section>
  );
}
