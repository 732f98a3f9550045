/*
 * Draws the causal half of the structure view: a toolbar of overlays above a grid with story lines
 * as rows and chapters as columns. The layout and lanes feed useGridMeasures, which yields column
 * offsets and the ranges in view, and these decide how much each LaneRow draws. Context menus on
 * blank space, drags and focus are handled once on the grid, where columnAt and placeOf work back
 * from the event to a column. Edges are added in a later render, once the cards are there to be
 * measured.
 */
import {
  type DragEvent,
  type FocusEvent,
  type MouseEvent,
  useCallback,
  useDeferredValue,
  useMemo,
  useRef,
  useState,
} from "react";
import { Button } from "../../kit/button";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { placesOfChapters } from "../chapter-widths";
import { ColumnHeaders } from "../column-headers";
import { useColumnsToDraw } from "../columns-within-reach";
import { colIndexAtX, TIMELINE_GEOMETRY } from "../grid-geometry";
import { useSceneIssues } from "../scene-issues";
import { usePageLayout, useSceneGraph } from "../stored-structure";
import { isInRange, isTooLargeToDraw, NO_TRACK } from "../tracks-in-view";
import { VolumeBandStrip, VolumeBandTint } from "../volume-strip";
import { useGridMeasures } from "./grid-measures";
import { useIssueFocus } from "./issue-focus";
import { laneHeight } from "./lane-height";
import { LaneRow } from "./lane-row";
import { type Lane, useLanes, useSceneMarks } from "./lanes";
import { addLine } from "./line-edits";
import { OverlayToolbar } from "./overlay-toolbar";
import { type DropPlace, sceneDropHandlers } from "./scene-drops";
import { TimelineEdges } from "./timeline-edges";
import { useTimelineMenus } from "./timeline-menus";
import styles from "./timeline-panel.module.css";

/** What leads to what: a lane for each story line, a column for each chapter, and the scenes as cards. */
export function NarrativeTimelinePanel() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <section className={styles.panel} aria-label={t("structure.skeleton.causal")}>
      <OverlayToolbar />
      <CausalGrid />
    </section>
  );
}

function CausalGrid() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const grid = useRef<HTMLDivElement>(null);
  // Keeps its identity between renders, so that effects listing it as a dependency don't run again
  // for its sake. It gives null until the grid is mounted.
  const getGrid = useCallback(() => grid.current, []);
  const layout = usePageLayout();
  // chapterTrackCount also serves as the number of the pending column: with 12 chapters, counted
  // from 0, that column is 12.
  const { chapterTrackCount, cols } = layout;
  const lanes = useLanes(layout);
  const marks = useSceneMarks();
  const issues = useSceneIssues();
  const lines = useSceneGraph()?.lines;
  const lineById = useMemo(() => new Map(lines?.map((line) => [line.id, line])), [lines]);
  const overlays = useAppStore((state) => state.overlayToggles);
  const focusedLineId = useAppStore((state) => state.focusedLineId);
  const editingLineId = useAppStore((state) => state.editingLineId);
  const { openSceneMenu, openLineMenu, openColumnMenu, opened } = useTimelineMenus();
  useIssueFocus(getGrid);

  // Heights are worked out from the lanes only when the layout is too large to draw. They run
  // parallel to the lanes, so heights[position] belongs to the lane at that position.
  const heights = useMemo(() => (isTooLargeToDraw(layout) ? lanes.map(laneHeight) : undefined), [layout, lanes]);
  const measures = useGridMeasures(getGrid, lanes, layout, heights);
  // They need the places of the cards, which come first.
  const showsEdges = useDeferredValue(true, false);

  const { inView } = measures;
  const columnsToDraw = useColumnsToDraw(getGrid, measures.colOffsets, inView);
  /** By keyboard, the author gets from card to card of a line, however far apart they are. */
  const [visitedLane, setVisitedLane] = useState<string>();
  // React lets focus events bubble, so one handler serves all cards. The lane is read from
  // data-lane-id or else data-line-id; a focus that doesn't match :focus-visible yields neither
  // and clears the visited lane.
  const visit = ({ target }: FocusEvent) => {
    const { laneId, lineId } = target instanceof HTMLElement && target.matches(":focus-visible") ? target.dataset : {};
    setVisitedLane(laneId ?? lineId);
  };

  /** The column under the pointer; undefined over the labels. */
  const columnAt = ({ clientX, target }: MouseEvent): number | undefined => {
    // The last column is pinned over the chapters that have no room beside it.
    if ((target as Element).closest('[data-chapter="pending"], [data-col-index="pending"]')) return chapterTrackCount;
    const left = grid.current?.getBoundingClientRect().left ?? 0;
    // The rectangle is in window pixels, scaled by the zoom, while the column offsets are not.
    // With the grid's left edge at 100, the pointer at 500 and a zoom of 0.5, x is 800 less the
    // label width. The zoom is read when the event comes, so the grid needn't render again each
    // time it changes.
    const x = (clientX - left) / useAppStore.getState().canvasZoom - TIMELINE_GEOMETRY.laneLabelWidth;
    return x < 0 ? undefined : colIndexAtX(measures.colOffsets, x);
  };
  const columnsOf = ({ lineId, cells }: Lane) => {
    // A readable view draws all its columns in each lane it shows. An unreadable one narrows them
    // to columnsToDraw, except in the lane visited by keyboard, because a card that is not in the
    // DOM can't take the focus.
    if (!inView.isUnreadable || lineId === visitedLane) return inView.columns;
    // While the pointer moves, only the lanes that have a card there are drawn anew.
    return [...cells.keys()].some((chapter) => isInRange(columnsToDraw, chapter)) ? columnsToDraw : NO_TRACK;
  };
  const openBlankMenu = (event: MouseEvent) => {
    const column = columnAt(event);
    // Without chapters, or over the labels, no menu is opened and the event is left as it was.
    if (chapterTrackCount > 0 && column !== undefined) openColumnMenu(column, event);
  };
  const placeOf = (event: DragEvent): DropPlace => {
    const target = event.target as Element;
    const marked = target.closest<HTMLElement>("[data-chapter], [data-col-index]")?.dataset;
    if (marked?.chapter === "pending") return "pending";
    // Empty cells far from the middle of the view are not drawn.
    const column = marked ? Number(marked.chapter ?? marked.colIndex) : target === grid.current && columnAt(event);
    // The column can be false, undefined or NaN here, the last from Number("pending") when only
    // data-col-index is set. None of these equals an index, so only built columns get through; the
    // others refuse the drop.
    return cols.some(({ index }) => index === column) ? Number(column) : undefined;
  };

  // A lane outside the view still gets its LaneRow, with NO_TRACK for columns, so that positions
  // go on matching heights and inView.lanes. The opened menu stands beside the grid and not in it,
  // which keeps its events from bubbling into the grid's handlers.
  return (
    <>
      <VolumeBandStrip columnsInView={inView.columns} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: for its cells, which are thousands */}
      <div
        ref={grid}
        className={styles.grid}
        style={{ gridTemplateRows: `${TIMELINE_GEOMETRY.headerHeight}px` }}
        onContextMenu={openBlankMenu}
        onFocus={visit}
        {...sceneDropHandlers(placeOf)}
      >
        {showsEdges && (
          <TimelineEdges getGrid={getGrid} layout={layout} lanes={lanes} measures={measures} issues={issues.edge} />
        )}
        {lanes.length > 0 && <VolumeBandTint columnsInView={inView.columns} colOffsets={measures.colOffsets} />}
        <ColumnHeaders openColumnMenu={openColumnMenu} columnsInView={columnsToDraw} />
        {lanes.map((lane, position) => (
          <LaneRow
            key={lane.lineId}
            lane={lane}
            position={position}
            line={lineById.get(lane.lineId)}
            chapterTrackCount={chapterTrackCount}
            placeOf={placesOfChapters(layout)}
            isInView={isInRange(inView.lanes, position)}
            columnsToDraw={isInRange(inView.lanes, position) ? columnsOf(lane) : NO_TRACK}
            columnsInPicture={inView.isUnreadable ? inView.columns : undefined}
            colOffsets={measures.colOffsets}
            height={heights?.[position]}
            overlays={overlays}
            marks={marks}
            lineIssues={issues.line.get(lane.lineId)}
            focus={focusedLineId === null ? undefined : focusedLineId === lane.lineId ? "this" : "other"}
            isRenamed={editingLineId === lane.lineId}
            openSceneMenu={openSceneMenu}
            openLineMenu={openLineMenu}
          />
        ))}
        {lanes.length === 0 && cols.length > 0 && <p className={styles.noLines}>{t("structure.noLines")}</p>}
        <div className={styles.addLine}>
          <Button quiet small onClick={addLine}>
            ＋ {t("structure.line.add")}
          </Button>
          <small>{t("structure.line.menuHint")}</small>
        </div>
      </div>
      {opened}
    </>
  );
}
