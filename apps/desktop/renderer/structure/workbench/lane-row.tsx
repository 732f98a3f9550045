/*
 * Draws one story line of the chapter grid as sibling cells that share a grid row: label, rule,
 * optional picture, chapter slots and the stack of waiting scenes. The chips of the lane are
 * packed first, and that result gives the label its height, the chips their tops and the picture
 * its blocks. Which slots exist depends on the columns to draw, on whether a picture stands in for
 * cards, and on the selected scene. The row is memoized with a comparison of its own, so that
 * changes which concern other lines do not draw it again.
 */
import type { SceneGraphIssue } from "@tessary/shared-contracts";
import { memo, useMemo } from "react";
import { classNames } from "../../kit/class-names";
import { useI18n } from "../../locales/use-i18n";
import { PENDING_COLUMN_SENTINEL } from "../../store/scene-graph/workbench-layout";
import { useAppStore } from "../../store/use-app-store";
import { isSameLane } from "../causal-timeline/lanes";
import type { PlaceOfChapters } from "../chapter-widths";
import { LanePicture } from "../lane-picture";
import { lineHueClass } from "../line-colour";
import { drawsEmptyCells, EVERY_TRACK, isInRange, type TrackRange } from "../tracks-in-view";
import { type ChipLane, chapterChips, reservedLaneHeight } from "./chip-lanes";
import { chipPaths } from "./chip-paths";
import { type ChapterColumns, spanBox } from "./column-under-pointer";
import { packLaneChips } from "./pack-lane";
import { WorkbenchPendingSlot } from "./pending-slot";
import { ChapterSceneChip, PendingSceneChip } from "./scene-chip";
import type { LaneHeights } from "./settle-heights";
import type { WeavingEdit } from "./weaving-edit";
import styles from "./workbench.module.css";

interface LaneRowProps {
  lane: ChipLane;
  /** From 0. */
  position: number;
  chapterTrackCount: number;
  placeOf: PlaceOfChapters;
  columns: ChapterColumns;
  /**
   * When false, the label stays, but the rule, the picture and the waiting stack go, unless the
   * selected scene waits in that stack. The slots do not depend on it; they follow
   * `columnsToDraw`.
   */
  isInView: boolean;
  /** The cells to draw. The selected scene is always there, so that others can find it. */
  columnsToDraw: TrackRange;
  /** The columns whose chips are also to be drawn as one picture. */
  columnsInPicture: TrackRange | undefined;
  /**
   * Measured heights by scene. A chip without an entry is packed with an undefined
   * `measuredHeight` and is given no fixed height.
   */
  heights: LaneHeights | undefined;
  issues: ReadonlyMap<string, readonly SceneGraphIssue[]>;
  weaving: WeavingEdit;
}

/** One story line: its label, a slot for each chapter, and the scenes that wait for one. */
export const LaneRow = memo(function LaneRow(props: LaneRowProps) {
  const { lane, position, placeOf, columns, isInView, columnsToDraw, columnsInPicture, heights, issues, weaving } =
    props;
  const { lineId, cells, pending, columnByNode } = lane;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const name = lane.name || t("structure.lane.noLine");
  /** When it stands on this line. */
  const selectedNodeId = useAppStore(({ selectedNodeId: id }) => (id !== null && columnByNode.has(id) ? id : null));
  const gridRow = position + 1;

  // Packs all chips of the lane, also those whose slots are not drawn, so that a chip keeps its
  // place while the range of drawn columns moves.
  const packed = useMemo(() => {
    const chips = chapterChips(lane).map((chip) => ({
      ...chip,
      title: chip.title || chip.nodeId,
      measuredHeight: heights?.get(chip.nodeId),
      measuredWidth: spanBox(columns, chip.colStart, { start: chip.colStart, end: chip.colEnd })?.width,
    }));
    return packLaneChips(chips);
  }, [lane, heights, columns]);
  // Compares the object, not its numbers: a caller that wants the lane treated as whole must pass
  // `EVERY_TRACK` itself.
  const isWindowed = columnsToDraw !== EVERY_TRACK;
  // Zero when everything is drawn, so that the packed height alone counts in the label's
  // `minHeight`.
  const reserved = useMemo(() => (isWindowed ? reservedLaneHeight(lane) : 0), [lane, isWindowed]);
  const picture = useMemo(
    () => columnsInPicture && chipPaths(lane, columnsInPicture, columns.offsets, packed),
    [columnsInPicture, lane, columns, packed],
  );
  // `cells` knows only where scenes begin. A scene over chapters 3 to 5 has its cell in 3, but 4
  // and 5 must not carry the note for empty chapters either.
  const covered = useMemo(() => coveredChapters(lane), [lane]);

  // Keeps the waiting stack of a lane out of view as long as the selected scene is in it.
  const isSelectedWaiting = selectedNodeId !== null && columnByNode.get(selectedNodeId) === PENDING_COLUMN_SENTINEL;
  return (
    <>
      <div
        className={classNames(styles.label, lineHueClass(lineId))}
        style={{ gridRow, minHeight: Math.max(packed.laneHeight, reserved) }}
        title={name}
        data-lane-id={lineId}
        data-grid-row={position}
      >
        <b>{name}</b>
        <small data-lane-count>{t("structure.lane.scenes", { n: columnByNode.size })}</small>
      </div>
      {isInView && <i className={styles.rule} style={{ gridRow }} />}
      {isInView && picture && <LanePicture lineId={lineId} gridRow={gridRow} paths={picture} />}
      {chaptersToDraw(props, selectedNodeId).map((chapter) => (
        <div
          key={chapter}
          className={styles.slot}
          style={{ gridRow, ...placeOf(chapter) }}
          data-slot-line={lineId}
          data-chapter={chapter}
          data-over-picture={columnsInPicture !== undefined}
          data-note={!covered.has(chapter) && columns.isBuilt(chapter) ? t("structure.workbench.emptyNote") : undefined}
        >
          {cells.get(chapter)?.map((chip) => (
            <ChapterSceneChip
              key={chip.nodeId}
              chip={chip}
              issues={issues.get(chip.nodeId)}
              weaving={weaving}
              columns={columns}
              top={packed.byNode.get(chip.nodeId)?.y ?? 0}
              height={heights?.has(chip.nodeId) ? packed.byNode.get(chip.nodeId)?.height : undefined}
            />
          ))}
        </div>
      ))}
      {(isInView || isSelectedWaiting) && (
        <WorkbenchPendingSlot
          lineId={lineId}
          chips={pending}
          selectedNodeId={selectedNodeId}
          gridRow={gridRow}
          drawChip={(chip) => (
            <PendingSceneChip key={chip.nodeId} chip={chip} issues={issues.get(chip.nodeId)} weaving={weaving} />
          )}
        />
      )}
    </>
  );
}, isDrawnAlike);

function isDrawnAlike(before: LaneRowProps, after: LaneRowProps): boolean {
  // Goes through all props by name, so a prop added later is compared by identity without a change
  // here.
  return (Object.keys(after) as (keyof LaneRowProps)[]).every((name) => {
    if (before[name] === after[name]) return true;
    // `chipLanes` builds new lane objects on every call, so identity alone would draw each row
    // again.
    if (name === "lane") return isSameLane(before.lane, after.lane);
    if (name !== "issues") return false;
    // The map may be new as long as each scene of this lane has the identical list in it. Equal
    // lists in new arrays still draw the row again.
    return [...after.lane.columnByNode.keys()].every((id) => before.issues.get(id) === after.issues.get(id));
  });
}

/** The chapters in which a scene of the line stands. */
function coveredChapters(lane: ChipLane): ReadonlySet<number> {
  const covered = new Set<number>();
  for (const { colStart, colEnd } of chapterChips(lane)) {
    // `colEnd` is included: a scene from 3 to 5 adds 3, 4 and 5.
    for (let chapter = colStart; chapter <= colEnd; chapter++) covered.add(chapter);
  }
  return covered;
}

function chaptersToDraw(
  { lane: { cells, columnByNode }, chapterTrackCount, columnsToDraw: inView, columnsInPicture }: LaneRowProps,
  selectedNodeId: string | null,
): number[] {
  // Empty slots are left out over a picture and in a finite range of more than 24 columns; then
  // only chapters in which a scene begins get one.
  const drawsEmpty = !columnsInPicture && drawsEmptyCells(inView);
  const chapters: number[] = [];
  // The range can be open to infinity, so the number of chapters has to end the loop.
  for (let chapter = inView.from; chapter < Math.min(inView.to, chapterTrackCount); chapter++) {
    if (cells.has(chapter) || drawsEmpty) chapters.push(chapter);
  }
  // For a waiting scene this is -1, which is no chapter, so it adds no slot below.
  const selectedIn = columnByNode.get(selectedNodeId ?? "");
  for (const [chapter, chips] of cells) {
    // A wide scene can begin before the view and end in it.
    const reachesIn = inView.to > 0 && chapter < inView.from && chips.some(({ colEnd }) => colEnd >= inView.from);
    // Both cases lie outside the range of the first loop, so no chapter is listed twice and the
    // keys stay unique. With columns 8 to 16, a scene over 6 to 9 adds chapter 6, while one over 5
    // to 7 adds nothing unless it is selected.
    if (reachesIn || (chapter === selectedIn && !isInRange(inView, chapter))) chapters.push(chapter);
  }
  // Not sorted: chapters added by the second loop come last. `placeOf` puts each slot in its
  // column, so the order does not matter there.
  return chapters;
}
