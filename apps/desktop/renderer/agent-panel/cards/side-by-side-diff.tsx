/*
 * Compares two texts and shows them in two columns or in one, with a button to switch. Above a
 * size limit a folded view with figures and the first lines takes its place. In the full view the
 * lines are compared, changed lines are paired and given word diffs, and both layouts are built
 * from that one list. Accepting and rejecting go to the store with the session in view and the
 * diff's id, and do nothing there if either is missing.
 */
import { type ReactNode, useMemo, useState } from "react";
import { Button } from "../../kit/button";
import { classNames } from "../../kit/class-names";
import { Diff, DiffLine as Line } from "../../kit/diff";
import { IconButton } from "../../kit/icon-button";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { computeDiff, type DiffLine, pairChangedLines } from "../../text-diff/line-diff";
import { diffLineWords, type TokenDiff } from "../../text-diff/word-diff";
import type { TextDiff } from "../records";
import styles from "./side-by-side-diff.module.css";

interface SideBySideDiffProps {
  oldContent: string;
  /** A change that waits for the author; without one there is nothing to accept. */
  diff?: TextDiff;
  /**
   * Taken from the diff when left out; a text passed here wins over it.
   */
  newContent?: string;
  onClose?: () => void;
  /**
   * Removes the buttons for accepting and rejecting; closing and switching the layout remain.
   */
  readonly?: boolean;
  fileName?: string;
  leftLabel?: string;
  rightLabel?: string;
  className?: string;
  /** Begins as one column, as where there is no room for two. */
  startsUnified?: boolean;
}

/** Characters of both texts together from which on their lines are not compared. */
const LARGE_DIFF_TOTAL_CHARS = 40_000;
const FOLDED_PREVIEW_LINES = 40;

export function SideBySideDiff(props: SideBySideDiffProps) {
  const { oldContent, diff, newContent = textOf(diff), fileName = nameOf(diff) } = props;
  // Exactly 40,000 characters, say 25,000 old and 15,000 new, are still compared; one more folds
  // the view. The choice falls between two components, so a long text never reaches the comparison
  // in WholeDiff.
  const View = oldContent.length + newContent.length > LARGE_DIFF_TOTAL_CHARS ? FoldedDiff : WholeDiff;
  return <View {...props} newContent={newContent} fileName={fileName} />;
}

const textOf = (diff: TextDiff | undefined): string =>
  (diff?.kind === "passage" ? diff.replacement : diff?.content) ?? "";

/**
 * A passage may lack a file path, in which case its chapter's id stands in, and then the plain
 * word "passage".
 */
function nameOf(diff: TextDiff | undefined): string {
  if (!diff) return "";
  return diff.kind === "passage" ? (diff.filePath ?? diff.chapterId ?? "passage") : diff.fileName;
}

type ViewProps = SideBySideDiffProps & { newContent: string };

function WholeDiff(props: ViewProps) {
  const { oldContent, newContent, fileName, leftLabel, rightLabel, onClose, startsUnified = false } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isUnified, setUnified] = useState(startsUnified);
  // Switching the layout draws again with the same texts, so the comparison is not repeated.
  const compared = useMemo(() => compare(oldContent, newContent), [oldContent, newContent]);
  const actions = (
    <>
      <IconButton
        icon={isUnified ? "compare" : "view_stream"}
        label={t(isUnified ? "agent.diffViewSplit" : "agent.diffViewUnified")}
        onClick={() => setUnified(!isUnified)}
      />
      <Answers {...props} t={t} />
      {onClose && <IconButton icon="close" label={t("fileEditor.close")} onClick={onClose} />}
    </>
  );
  const headings = [leftLabel ?? t("agent.original"), rightLabel ?? t("agent.modified")] as const;
  return (
    <Diff
      name={<span title={fileName}>{fileName}</span>}
      actions={actions}
      headings={isUnified ? undefined : headings}
      unified={isUnified}
      className={classNames(styles.diff, props.className)}
    >
      {isUnified ? compared.map(unifiedRow) : splitRows(compared)}
    </Diff>
  );
}

/** Too long to compare word by word: figures and the beginning. */
function FoldedDiff(props: ViewProps) {
  const { oldContent, newContent, fileName, diff } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Nothing is compared here: the figures are the line feeds of each whole text, so "a\nb\nc"
  // counts 2, and total is the length of the new text.
  const stats = { added: lineFeeds(newContent), removed: lineFeeds(oldContent), total: newContent.length };
  return (
    <section className={classNames(styles.folded, props.className)}>
      <header>
        <b title={fileName}>{fileName}</b>
        {/* A passage has no other place where it could be answered. */}
        {diff?.kind === "passage" && <Answers {...props} t={t} />}
      </header>
      <p>{t("agent.diffFoldedTitle")}</p>
      <p>{t("agent.diffFoldedStats", stats)}</p>
      <pre>{newContent.split("\n", FOLDED_PREVIEW_LINES).join("\n")}</pre>
      <p>{t("agent.diffFoldedHint")}</p>
    </section>
  );
}

const lineFeeds = (text: string): number => text.split("\n").length - 1;

function Answers({ diff, readonly, onClose, t }: SideBySideDiffProps & { t: Lookup }) {
  const sessionId = useAppStore((state) => state.agentSessionId);
  // Comes after the hook above, so that the order of hooks holds even if readonly changes.
  if (readonly) return null;
  const { acceptDiff, rejectDiff } = useAppStore.getState();
  const accept = () => {
    if (sessionId && diff) void acceptDiff(sessionId, diff.id);
  };
  // Closes at once without waiting for the store, and does so even if there was nothing to reject.
  // Accepting leaves the view open.
  const reject = () => {
    if (sessionId && diff) void rejectDiff(sessionId, diff.id);
    onClose?.();
  };
  return (
    <>
      <Button small onClick={accept}>
        {t("agent.acceptAll")}
      </Button>
      <Button small onClick={reject}>
        {t("agent.rejectAll")}
      </Button>
    </>
  );
}

interface ComparedLine extends DiffLine {
  /** Word by word, where the other side has a line to compare with. */
  words?: TokenDiff[];
}

/**
 * Adds word diffs to the lines that have a partner. The pairs are looked up by a line's index in
 * the list: left gives a removed line the text that replaced it, right gives an added line the
 * text it replaced. Both calls pass the old text first, so the two halves of a pair describe the
 * same change and renderWordDiff can pick its side.
 */
function compare(oldContent: string, newContent: string): ComparedLine[] {
  const lines = computeDiff(oldContent, newContent);
  const pairs = pairChangedLines(lines);
  return lines.map((line, at) => {
    const added = pairs.left.get(at);
    const removed = pairs.right.get(at);
    // Compared with undefined and not by truth, since an empty line is a valid partner.
    if (added !== undefined) return { ...line, words: diffLineWords(line.left, added) };
    return removed === undefined ? line : { ...line, words: diffLineWords(removed, line.right) };
  });
}

const KINDS = { same: undefined, add: "added", remove: "removed" } as const;

/** Left and right take turns, so that both sides of a row share its height. A changed line stands beside its new form. */
function splitRows(lines: readonly ComparedLine[]): ReactNode[] {
  const rows: ReactNode[] = [];
  // Each pass takes a run of removed lines, the added run right after it, and one unchanged line
  // if that follows. Two removed, one added and one unchanged line give three rows: the first
  // pair, the second removed line beside a blank, and the unchanged line on both sides. The index
  // then stands at 4. Any kind of line is consumed by one of these steps, so the loop moves on.
  for (let at = 0; at < lines.length; ) {
    const removed = runOf("remove", lines, at);
    const added = runOf("add", lines, at + removed.length);
    for (let row = 0; row < Math.max(removed.length, added.length); row++) {
      rows.push(...bothSides(removed[row], added[row]));
    }
    at += removed.length + added.length;
    const same = lines[at];
    if (same?.type === "same") {
      rows.push(...bothSides(same, same));
      at++;
    }
  }
  return rows;
}

/**
 * Gives an empty list when the line at start is of another type or lies past the end, which lets
 * splitRows add up the lengths without a special case.
 */
function runOf(type: ComparedLine["type"], lines: readonly ComparedLine[], start: number): readonly ComparedLine[] {
  let end = start;
  while (lines[end]?.type === type) end++;
  return lines.slice(start, end);
}

function bothSides(before: ComparedLine | undefined, after: ComparedLine | undefined): [ReactNode, ReactNode] {
  const key = `${before?.lineLeft}-${after?.lineRight}`;
  return [
    <Line key={`${key}-left`} kind={before?.type === "remove" ? "removed" : undefined} number={before?.lineLeft}>
      {before?.words ? renderWordDiff(before.words, "left") : before?.left}
    </Line>,
    <Line key={`${key}-right`} kind={after?.type === "add" ? "added" : undefined} number={after?.lineRight}>
      {after?.words ? renderWordDiff(after.words, "right") : after?.right}
    </Line>,
  ];
}

/**
 * A removed line draws the old side of its word diff and an added one the new side. Without words,
 * the text comes from whichever side has any.
 */
function unifiedRow({ type, left, right, lineLeft, lineRight, words }: ComparedLine): ReactNode {
  return (
    <Line key={`${lineLeft}-${lineRight}`} kind={KINDS[type]}>
      {words ? renderWordDiff(words, type === "remove" ? "left" : "right") : left || right}
    </Line>
  );
}

/** One side of a changed line. Blanks that came or went are not worth a mark. */
export const renderWordDiff = (words: readonly TokenDiff[], side: "left" | "right"): ReactNode =>
  words
    .filter(({ kind }) => kind === "equal" || kind === (side === "left" ? "remove" : "add"))
    .map(({ kind, token }, at) => {
      // A changed blank is still written out, only without a mark, so the text of the line stays
      // complete.
      if (kind === "equal" || token.class === "space") return token.text;
      const Changed = kind === "remove" ? "del" : "ins";
      // biome-ignore lint/suspicious/noArrayIndexKey: the words of a line keep their places
      return <Changed key={at}>{token.text}</Changed>;
    });
