/*
 * Lists the written chapters in a scrolling box and draws only the rows in view. The list reads
 * chapters, derivations and running extractions from the store and reduces them to plain values
 * for each row. A row opens its chapter when chosen and can start a new extraction, whose progress
 * comes back through the store.
 */
import { listOf } from "@tessary/shared-contracts";
import { memo } from "react";
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { useLinesInView } from "../kit/lines-in-view";
import { Row } from "../kit/row";
import { Tooltip } from "../kit/tooltip";
import type { Lookup } from "../locales/translate";
import type { ChapterRecord } from "../store/chapter-files/chapter-record";
import { useAppStore } from "../store/use-app-store";
import styles from "./chapter-list.module.css";
import { chapterLabel, chapterNumber, titleBesideNumber } from "./observed-run";
import { openWriting } from "./open-chapter";

interface ChapterListProps {
  /** The chapters that wait for the author. */
  waiting: ReadonlySet<string>;
  t: Lookup;
}

/**
 * The range in view is computed from this height, so it has to agree with the height at which a
 * row is really drawn.
 */
const ROW_HEIGHT_PX = 30;

/** The written chapters. A long work has thousands: only those in view are drawn. */
export const ChapterList = memo(function ChapterList({ waiting, t }: ChapterListProps) {
  const chapters = useAppStore((state) => state.novelChapters);
  // Selects a boolean, so editing the outlines redraws the list only when they go from none to
  // some or back. It merely chooses the text for an empty list.
  const isOutlined = useAppStore((state) => listOf(state.creativeFields.episode_outlines).length > 0);
  const derivations = useAppStore((state) => state.chapterDerivationByChapter);
  const reExtracting = useAppStore((state) => state.chapterReExtracting);
  // Rows from first up to, but not including, end are drawn: 10 and 40 give 30 rows. The padding
  // holds the room of the others, so that the scroll length stays that of the whole list.
  const { list, first, end, paddingBlock } = useLinesInView(chapters.length, ROW_HEIGHT_PX);
  const title = t("writing.chapters.title");
  return (
    <section className={styles.chapters} aria-label={title}>
      <h2>{title}</h2>
      {chapters.length === 0 ? (
        <p className={styles.empty}>{t(isOutlined ? "writing.chapters.emptyOutlined" : "writing.chapters.empty")}</p>
      ) : (
        // A box is never smaller than its own padding, so the one that scrolls has none.
        <div className={styles.rows}>
          <ol ref={list} style={{ paddingBlock }}>
            {chapters.slice(first, end).map((chapter) => (
              <ChapterRow
                key={chapter.id}
                chapter={chapter}
                isWaiting={waiting.has(chapter.id)}
                isStale={derivations[chapter.id]?.stale}
                isBusy={reExtracting[chapter.id] === true}
                t={t}
              />
            ))}
          </ol>
        </div>
      )}
      {chapters.length > 0 && <p>{t("writing.chapters.hint")}</p>}
    </section>
  );
});

interface ChapterRowProps {
  chapter: ChapterRecord;
  isWaiting: boolean;
  /** Summary and synopsis no longer follow the text; unknown while nobody has looked. */
  isStale: boolean | undefined;
  /** It is being read anew. */
  isBusy: boolean;
  t: Lookup;
}

/**
 * Takes booleans instead of the store's maps, so that a change to one chapter's state leaves the
 * other memoized rows alone. With isStale undefined there is neither mark nor button; false gives
 * a disabled button; true gives the mark and an enabled button, and while busy the mark gives way
 * to the busy button.
 */
const ChapterRow = memo(function ChapterRow({ chapter, isWaiting, isStale, isBusy, t }: ChapterRowProps) {
  // The full label, for the row's title. The visible name drops a leading number that repeats the
  // one in front, and a chapter without a place shows "?" there.
  const name = chapterLabel(chapter, t);
  return (
    <Row
      as="li"
      className={styles.row}
      data-chapter={chapter.id}
      data-dot={isWaiting ? "paused" : "none"}
      data-stale={isStale === true}
      lead={<span className={styles.number}>{chapterNumber(chapter) ?? "?"}</span>}
      name={titleBesideNumber(chapter, t)}
      title={name}
      onOpen={() => void openWriting(chapter)}
    >
      {isWaiting && <Badge tone="author">{t("writing.chip.badge")}</Badge>}
      {isStale && !isBusy && (
        <Tooltip label={t("writing.chapters.staleBadge")} placement="top">
          <i className={styles.stale} role="img" aria-label={t("writing.chapters.staleBadge")} />
        </Tooltip>
      )}
      {isStale !== undefined && (
        <Button
          small
          quiet
          className={styles.reExtract}
          busy={isBusy}
          disabled={!isStale}
          onClick={() => void useAppStore.getState().reExtractChapterDerivation(chapter.id)}
        >
          {t(isBusy ? "writing.chapters.reExtractBusy" : "writing.chapters.reExtract")}
        </Button>
      )}
    </Row>
  );
});
