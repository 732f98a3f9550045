/*
 * Draws one lane of the timeline grid as a fragment, so that label, rule, picture and cells are
 * all placed directly in the surrounding grid by their row. Cards can appear twice over: as simple
 * shapes in one picture for a range of columns, and as real elements in the cells of another
 * range. The row is memoised with its own comparison, which keeps a changed selection or mark from
 * redrawing lanes that show none of it. Renaming swaps the label's button for a text field that
 * hands the focus back when a key ends it.
 */
import type { LineDisplacement, LineVisibility, SceneGraphIssue, SceneLine } from "@tessary/shared-contracts";
import { type FocusEvent, type KeyboardEvent, type MouseEvent, memo, useMemo, useRef } from "react";
import { flushSync } from "react-dom";
import { ValidationBadges } from "../../agent-panel/patch-review/issue-badges";
import { classNames } from "../../kit/class-names";
import { useI18n } from "../../locales/use-i18n";
import { isComposing } from "../../shell/keys";
import type { StructureOverlayToggles } from "../../store/scene-graph/structure-slice";
import type { CausalCard } from "../../store/scene-graph/workbench-layout";
import { useAppStore } from "../../store/use-app-store";
import type { PlaceOfChapters } from "../chapter-widths";
import { LanePicture } from "../lane-picture";
import { lineHueClass } from "../line-colour";
import { SceneCard } from "../scene-card";
import { startSceneDrag } from "../scene-drag";
import { drawsEmptyCells, isInRange, type TrackRange } from "../tracks-in-view";
import { WaitingCount } from "../waiting-count";
import { cardPaths } from "./card-paths";
import { type Lane, marksOf, type SceneMarks, showSameMarks } from "./lanes";
import { cancelLineRename, commitLineRename } from "./line-edits";
import styles from "./timeline-panel.module.css";
import { WaitingCards } from "./waiting-cards";

interface LaneRowProps {
  lane: Lane;
  /** From 0. */
  position: number;
  line: SceneLine | undefined;
  chapterTrackCount: number;
  placeOf: PlaceOfChapters;
  /**
   * Outside the view the rule and the picture are left out, and so is the waiting cell unless it
   * holds the selected scene. The label is drawn either way.
   */
  isInView: boolean;
  /** The cells to draw. The selected scene is always there, so that others can find it. */
  columnsToDraw: TrackRange;
  /** The columns whose cards are also to be drawn as one picture. */
  columnsInPicture: TrackRange | undefined;
  colOffsets: readonly number[];
  /** Reserved for cards that are not drawn. */
  height: number | undefined;
  overlays: StructureOverlayToggles;
  marks: SceneMarks;
  lineIssues: readonly SceneGraphIssue[] | undefined;
  focus: "this" | "other" | undefined;
  isRenamed: boolean;
  openSceneMenu: (nodeId: string, event: MouseEvent) => void;
  openLineMenu: (lineId: string, event: MouseEvent) => void;
}

/** Of a line that is not there, or says nothing. */
const NEUTRAL_DISPLACEMENT: LineDisplacement = "none";
const NEUTRAL_VISIBILITY: LineVisibility = { status: "open" };

/** One story line: its label, a cell for each chapter, and the scenes that wait for one. */
export const LaneRow = memo(function LaneRow(props: LaneRowProps) {
  const {
    lane,
    position,
    line,
    placeOf,
    isInView,
    columnsInPicture,
    colOffsets,
    overlays,
    marks,
    focus,
    openSceneMenu,
  } = props;
  // Grid rows count from 1 and the first one is left free, so the lane at position 0 goes into row
  // 2.
  const gridRow = position + 2;
  const isOther = focus === "other";
  const picture = useMemo(
    () => columnsInPicture && cardPaths(lane, columnsInPicture, colOffsets, marks),
    [lane, columnsInPicture, colOffsets, marks],
  );
  // Serves the chapter cells and the waiting cell alike; a column value below 0 is what tells a
  // waiting card.
  const drawCard = (cell: CausalCard) => (
    <SceneCard
      key={cell.nodeId}
      cell={cell}
      displacement={line?.displacement ?? NEUTRAL_DISPLACEMENT}
      visibility={line?.visibility ?? NEUTRAL_VISIBILITY}
      showDisplacement={overlays.displacement}
      showVisibility={overlays.visibility}
      {...marksOf(marks, cell)}
      pending={cell.colValue < 0}
      onDragStart={startSceneDrag}
      onClick={selectScene}
      onContextMenu={openSceneMenu}
    />
  );

  return (
    <>
      <LaneLabel {...props} gridRow={gridRow} />
      {isInView && <i className={styles.rule} style={{ gridRow }} />}
      {isInView && picture && (
        <LanePicture
          lineId={lane.lineId}
          gridRow={gridRow}
          paths={picture}
          isFaint={isOther || (overlays.visibility && line?.visibility.status === "hidden-until")}
        />
      )}
      {chaptersToDraw(props).map((chapter) => {
        // Undefined for an empty chapter, whose cell is drawn all the same when it is in the list.
        const cards = lane.cells.get(chapter);
        return (
          <div
            key={chapter}
            className={styles.cell}
            style={{ gridRow, ...placeOf(chapter) }}
            data-chapter={chapter}
            data-grid-col={chapter}
            data-out-of-focus={isOther}
            data-over-picture={columnsInPicture !== undefined}
            data-tall={cards && cards.length > MOST_CARDS_UNCUT}
          >
            {cards?.map(drawCard)}
          </div>
        );
      })}
      {(isInView || lane.pending.some(({ nodeId }) => nodeId === marks.selectedNodeId)) && (
        <div
          className={classNames(styles.cell, styles.pending)}
          style={{ gridRow }}
          data-chapter="pending"
          data-out-of-focus={isOther}
        >
          {lane.pending.length > 0 && (
            <>
              <WaitingCount count={lane.pending.length} />
              <WaitingCards cards={lane.pending} selectedNodeId={marks.selectedNodeId} drawCard={drawCard} />
            </>
          )}
        </div>
      )}
    </>
  );
}, isDrawnAlike);

/** So many cards fit into the greatest height of a cell, however long their titles are. */
const MOST_CARDS_UNCUT = 3;

/**
 * Everything except the marks is compared by identity, so a callback or array that the parent
 * makes anew on each render would defeat the memo. The marks are a new object after each
 * selection, hence the look at this lane's own cards: when the selection moves from a scene in one
 * lane to a scene in another, lanes without either can stay as they are.
 */
function isDrawnAlike(before: LaneRowProps, after: LaneRowProps): boolean {
  return (Object.keys(after) as (keyof LaneRowProps)[]).every((name) =>
    name === "marks" ? showSameMarks(after.lane, before.marks, after.marks) : before[name] === after[name],
  );
}

/**
 * Lists the chapters in range in ascending order, then those outside it that hold the selected
 * scene. The order need not be that of the columns, because each cell is placed by placeOf.
 */
function chaptersToDraw(props: LaneRowProps): number[] {
  const { chapterTrackCount, columnsToDraw, columnsInPicture, marks } = props;
  const { cells } = props.lane;
  // A lane with a picture leaves its empty cells out, whatever the range.
  const drawsEmpty = !columnsInPicture && drawsEmptyCells(columnsToDraw);
  const { from, to } = columnsToDraw;
  const chapters: number[] = [];
  // The end is exclusive and cut to the existing tracks: from 2 to 6 with 5 tracks gives 2, 3 and
  // 4.
  for (let chapter = from; chapter < Math.min(to, chapterTrackCount); chapter++) {
    if (cells.has(chapter) || drawsEmpty) chapters.push(chapter);
  }
  for (const [chapter, cards] of cells) {
    const isSelected = cards.some(({ nodeId }) => nodeId === marks.selectedNodeId);
    // Without the range check a selected scene in view would list its chapter twice, and two cells
    // would share a key.
    if (isSelected && !isInRange(columnsToDraw, chapter)) chapters.push(chapter);
  }
  return chapters;
}

const selectScene = (nodeId: string) => useAppStore.getState().setSelectedNodeId(nodeId);

/**
 * Reads the store at the click, so the label need not subscribe to the focus. A second click on
 * the focused line clears it.
 */
function toggleFocus(lineId: string) {
  const { focusedLineId, setFocusedLineId } = useAppStore.getState();
  setFocusedLineId(focusedLineId === lineId ? null : lineId);
}

function LaneLabel({
  lane,
  position,
  gridRow,
  lineIssues,
  focus,
  isRenamed,
  height,
  openLineMenu,
}: LaneRowProps & { gridRow: number }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { lineId, sceneCount } = lane;
  const name = lane.name || t("structure.lane.noLine");
  // Shared by the button and the field's wrapper, so that the label keeps its row, its reserved
  // height and its data attributes while it is renamed.
  const place = {
    className: classNames(styles.label, lineHueClass(lineId)),
    style: { gridRow, minHeight: height },
    "data-lane-id": lineId,
    "data-grid-row": position,
    "data-out-of-focus": focus === "other",
  };
  const count = <small>{t("structure.lane.scenes", { n: sceneCount })}</small>;
  // A plain div, since HTML allows no input inside a button.
  if (isRenamed) {
    return (
      <div {...place}>
        <LineName name={name} lineId={lineId} />
        {count}
      </div>
    );
  }
  return (
    <button
      type="button"
      {...place}
      title={name}
      aria-pressed={focus === "this"}
      onClick={() => toggleFocus(lineId)}
      onContextMenu={(event) => openLineMenu(lineId, event)}
    >
      <b>{name}</b>
      {count}
      {lineIssues && (
        <span className={styles.lineIssues}>
          <ValidationBadges issues={lineIssues} />
        </span>
      )}
    </button>
  );
}

/** Enter and leaving the field take the name, Escape leaves the old one. */
function LineName({ lineId, name }: { lineId: string; name: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  /** Closing the field also takes the focus from it. */
  const isSettled = useRef(false);
  // The first ending wins. The flag is set before the ending runs, because the blur can arrive
  // while the field is being removed; after Escape it would otherwise commit the very name that
  // was to be dropped.
  const settle = (end: () => void) => {
    if (isSettled.current) return;
    isSettled.current = true;
    end();
  };
  const hearKey = (event: KeyboardEvent<HTMLInputElement>) => {
    // While an input method is composing, Enter and Escape belong to it and must not end the
    // renaming.
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
    // Read before the field is settled: afterwards the label is replaced and no longer leads to
    // its parent, in which the new button has to be found.
    const { value, parentElement: label } = event.currentTarget;
    const lanes = label?.parentElement;
    // Without flushSync React could put off the redraw, and the query below would run before the
    // button exists.
    settle(() => flushSync(() => (event.key === "Enter" ? commitLineRename(lineId, value) : cancelLineRename())));
    // The field has given way to a button.
    lanes?.querySelector<HTMLElement>(`button[data-lane-id="${CSS.escape(lineId)}"]`)?.focus({ preventScroll: true });
  };
  const leave = ({ currentTarget }: FocusEvent<HTMLInputElement>) => {
    // Another window has come to the front: the author is still in the field.
    if (document.activeElement !== currentTarget) settle(() => commitLineRename(lineId, currentTarget.value));
  };
  return (
    <input
      ref={takeFocus}
      className={styles.name}
      aria-label={t("structure.ctx.renameLine")}
      defaultValue={name}
      onKeyDown={hearKey}
      onBlur={leave}
      onClick={(event) => event.stopPropagation()}
      onContextMenu={(event) => event.stopPropagation()}
    />
  );
}

/**
 * Kept outside the component, so that it runs on mounting only. An inline ref would select the
 * text again on each render.
 */
function takeFocus(field: HTMLInputElement | null) {
  field?.focus();
  field?.select();
}
