/*
 * Draws the chapter grid and turns drops and right clicks on it into edits and menus. Layout,
 * graph and episodes become lanes, and the measured row and column offsets decide which part is in
 * view. The volume strip and tints follow the columns in view, while headers and chips follow the
 * separately computed columns to draw. One weaving object is shared by the lanes and the drop
 * handlers, so the origin of a drag is still known at its drop.
 */
import { type DragEvent, type MouseEvent, useCallback, useMemo, useRef } from "react";
import { classNames } from "../../kit/class-names";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { type DropPlace, sceneDropHandlers } from "../causal-timeline/scene-drops";
import { useTimelineMenus } from "../causal-timeline/timeline-menus";
import { placesOfChapters } from "../chapter-widths";
import { ColumnHeaders } from "../column-headers";
import { useColumnsToDraw } from "../columns-within-reach";
import { useGridGeometry, useSettledZoom } from "../measure-grid";
import { useSceneIssues } from "../scene-issues";
import {
  chipsOf,
  useEpisodes,
  useOutlinePhases,
  usePageLayout,
  useSceneGraph,
  useVolumeBands,
} from "../stored-structure";
import { isInRange, isTooLargeToDraw, NO_TRACK, useGridWindow } from "../tracks-in-view";
import { bandColorClass } from "../volume-bands";
import { VolumeBandStrip } from "../volume-strip";
import { type ChapterChip, type ChipLane, chapterChips, chipLanes } from "./chip-lanes";
import { type ChapterColumns, useChapterColumns } from "./column-under-pointer";
import { LaneRow } from "./lane-row";
import { useSettledHeights } from "./settle-heights";
import { useWeavingEdit, type WeavingEdit } from "./weaving-edit";
import styles from "./workbench.module.css";

/** What is read when: a lane for each story line, a column for each chapter, and the scenes in reading order. */
export function ChapterWorkbench() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const grid = useRef<HTMLElement>(null);
  // Reads the ref when called, since the element does not exist during the first render. The
  // stable function lets the hooks that take it keep it as a dependency.
  const getGrid = useCallback(() => grid.current, []);
  const lanesElement = useRef<HTMLDivElement>(null);
  const getLanes = useCallback(() => lanesElement.current, []);
  const layout = usePageLayout();
  const { cols, chapterTrackCount } = layout;
  const placeOf = placesOfChapters(layout);
  const graph = useSceneGraph();
  const episodes = useEpisodes();
  // Without a graph there are no lanes. The memo keeps the same array while only the view changes,
  // and the settled heights below depend on that array too.
  const lanes = useMemo(
    () => (graph ? chipLanes(layout.rows, chipsOf(graph, episodes)) : []),
    [layout.rows, graph, episodes],
  );
  const columns = useChapterColumns(getGrid, layout);
  const { node: issues } = useSceneIssues();
  const weaving = useWeavingEdit();
  const { openColumnMenu, opened } = useTimelineMenus();

  const zoom = useSettledZoom();
  const isWindowed = isTooLargeToDraw(layout);
  const rows = useGridGeometry(getLanes, lanes.length);
  const offsets = { rowOffsets: rows.offsets, colOffsets: columns.offsets };
  const inView = useGridWindow(getLanes, offsets, 0, isWindowed);
  const bands = useVolumeBands(inView.columns);
  const phases = useOutlinePhases();
  const columnsToDraw = useColumnsToDraw(getGrid, columns.offsets, inView);
  const columnsOf = (lane: ChipLane) => {
    // The end of a chip is inclusive, that of the range exclusive. With columns 10 to 20 to draw,
    // a chip over 5 to 10 counts and one that starts at 20 does not.
    const isConcerned = ({ colStart, colEnd }: ChapterChip) =>
      colStart < columnsToDraw.to && colEnd >= columnsToDraw.from;
    // While the page can be read, a lane gets its columns even without chips there. From afar, a
    // lane with no chip in the range gets no track.
    return !inView.isUnreadable || chapterChips(lane).some(isConcerned) ? columnsToDraw : NO_TRACK;
  };
  // From afar, all keep the heights that they had.
  const heights = useSettledHeights(inView.isUnreadable ? getNothing : getLanes, [lanes, columns, zoom, inView]);

  const openBlankMenu = (event: MouseEvent) => {
    const target = event.target as Element;
    // Chips and whatever lies inside an element with a lane id are left out, so this menu opens on
    // blank ground alone.
    if (cols.length === 0 || lanes.length === 0 || target.closest(".workbench-chip, [data-lane-id]")) return;
    const column = columns.at(event.clientX);
    // Compared with undefined because 0 is a number like the others. The menu takes numbers, so
    // the pending column is passed as the chapter track count.
    if (column !== undefined) openColumnMenu(column === "pending" ? chapterTrackCount : column, event);
  };

  return (
    <>
      <section
        ref={grid}
        className={styles.workbench}
        aria-label={t("structure.workbench.title")}
        data-workbench
        onContextMenu={openBlankMenu}
        {...slotDropHandlers(columns, weaving, getLanes)}
      >
        <VolumeBandStrip columnsInView={inView.columns} />
        <div className={styles.headers}>
          <ColumnHeaders openColumnMenu={openColumnMenu} columnsInView={columnsToDraw} showsTitles />
        </div>
        <div ref={lanesElement} className={styles.lanes}>
          {bands.map((band) => (
            <i
              key={band.fromCol}
              className={classNames(styles.tint, bandColorClass(band, phases))}
              style={{ gridRow: `1 / ${lanes.length + 1}`, ...placeOf(band.fromCol, band.toCol) }}
            />
          ))}
          {lanes.map((lane, position) => (
            <LaneRow
              key={lane.lineId}
              lane={lane}
              position={position}
              chapterTrackCount={chapterTrackCount}
              placeOf={placeOf}
              columns={columns}
              isInView={isInRange(inView.lanes, position)}
              columnsToDraw={isInRange(inView.lanes, position) ? columnsOf(lane) : NO_TRACK}
              columnsInPicture={inView.isUnreadable ? inView.columns : undefined}
              heights={heights.get(lane.lineId)}
              issues={issues}
              weaving={weaving}
            />
          ))}
        </div>
      </section>
      {opened}
    </>
  );
}

/**
 * Stands outside the component so that it is the same function at each render.
 */
const getNothing = () => null;

/**
 * Made anew at each render without harm, as nothing is kept here: the origin of the drag lives in
 * the weaving object.
 */
function slotDropHandlers(columns: ChapterColumns, weaving: WeavingEdit, getLanes: () => Element | null) {
  const placeOf = ({ target, clientX }: DragEvent): DropPlace => {
    // Empty slots are not drawn when the page shows a great many.
    const isOnSlot = target === getLanes() || (target as Element).closest("[data-slot-line]");
    // The lanes element counts only when it is the target itself. Over anything else outside a
    // slot there is no column, and so no place to drop.
    const column = isOnSlot ? columns.at(clientX) : undefined;
    // Besides the pending column, only a built one is a place to drop.
    return column === "pending" || columns.isBuilt(column) ? column : undefined;
  };
  const handlers = sceneDropHandlers(placeOf, {
    slotUnder(event) {
      const line = (event.target as Element).closest<HTMLElement>("[data-slot-line]")?.dataset.slotLine ?? "";
      const selector = `[data-slot-line="${CSS.escape(line)}"][data-chapter="${placeOf(event)}"]`;
      return event.currentTarget.querySelector(selector);
    },
    dropInChapter(nodeId, chapter, { target }) {
      // Over a pending chip or a bare slot no sibling is found, and the scene is dropped by its
      // chapter alone.
      const chip = (target as Element).closest<HTMLElement>('.workbench-chip[data-pending="false"]');
      weaving.dropInChapter(nodeId, chapter, chip?.dataset.nodeId);
    },
  });
  return {
    ...handlers,
    // Has to follow the spread to replace its onDrop. The drop is handled first because it reads
    // the origin that endDrag clears.
    onDrop(event: DragEvent<HTMLElement>) {
      handlers.onDrop(event);
      // A chip that has moved is another element, which does not hear the end of the drag.
      weaving.endDrag();
    },
  };
}
