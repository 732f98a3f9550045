import { type MouseEvent, memo, useMemo } from "react";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import { addSceneInChapter } from "./chapter-edits";
import { chapterWidths, placesOfChapters } from "./chapter-widths";
import styles from "./column-headers.module.css";
import { usePageLayout } from "./stored-structure";
import { isInRange, type TrackRange } from "./tracks-in-view";

interface ColumnHeadersProps {
  openColumnMenu: (column: number, event: MouseEvent) => void;
  columnsInView: TrackRange;
  /** The names of the chapters stand under their numbers. */
  showsTitles?: boolean;
}

/** The chapters over both halves of the page. */
export const ColumnHeaders = memo(function ColumnHeaders(props: ColumnHeadersProps) {
  const { openColumnMenu, columnsInView, showsTitles = false } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const layout = usePageLayout();
  const { cols, chapterTrackCount, causalSlots } = layout;
  const placeOf = placesOfChapters(layout);
  const filled = useMemo(() => new Set([...causalSlots.values()].map((cards) => cards[0]?.colValue)), [causalSlots]);
  const built = useMemo(() => new Map(cols.map((column) => [column.index, column])), [cols]);
  const chapters = Array.from({ length: chapterTrackCount }, (_, index) => index).filter(
    // Columns without a known width take it from their headers.
    (index) => isInRange(columnsInView, index) || !chapterWidths(layout),
  );
  return (
    <>
      <div className={styles.corner} />
      {chapters.map((index) => {
        const column = built.get(index);
        const place = {
          style: placeOf(index),
          "data-grid-col": index,
          "data-filled": filled.has(index),
        };
        // A chapter without an episode has a width, but no header.
        if (!column) return <i key={index} className={styles.gap} {...place} />;
        const addLabel = t("structure.ctx.addSceneAt", { col: index + 1 });
        return (
          // biome-ignore lint/a11y/noStaticElementInteractions: the menu's actions also stand in the header
          <div
            key={index}
            {...place}
            className={styles.header}
            title={column.title || undefined}
            data-col-index={index}
            onContextMenu={(event) => openColumnMenu(index, event)}
          >
            <span>
              {t("structure.workbench.chapterColumn", { n: index + 1 })}
              {showsTitles && column.title && <small>{column.title}</small>}
            </span>
            <button
              type="button"
              className={styles.addScene}
              aria-label={addLabel}
              title={addLabel}
              data-action="add-scene"
              // At the second press of a double click, the form of the new scene is open.
              onClick={({ detail: presses }) => presses < 2 && addSceneInChapter(index)}
            >
              ＋
            </button>
          </div>
        );
      })}
      <div
        className={styles.pendingHeader}
        title={t("structure.workbench.pendingHint")}
        data-grid-col={chapterTrackCount}
        data-col-index="pending"
      >
        {t("structure.workbench.pendingColumn")}
      </div>
    </>
  );
});
