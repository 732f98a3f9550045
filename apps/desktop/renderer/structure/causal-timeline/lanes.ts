/*
 * Turns the workbench layout into lanes and gathers the marks that their cards show. Both are
 * built so that a redraw can be avoided: useLanes hands out the earlier object for a lane that has
 * not changed, and showSameMarks compares two sets of marks only for the cards of one lane. This
 * rests on identity, so the card lists of an untouched cell must remain the same arrays from one
 * layout to the next.
 */
import type { SceneGraphIssue } from "@tessary/shared-contracts";
import { useMemo, useRef } from "react";
import type { CausalCard, WorkbenchLayout } from "../../store/scene-graph/workbench-layout";
import { useAppStore } from "../../store/use-app-store";
import type { StoredPoints } from "../curve-points";
import { emotionPoints } from "../emotion-tint";
import { type Pacing, pacingByChapter, pacingOf, pacingPoints } from "../pacing-heat";
import { useSceneIssues } from "../scene-issues";
import { useEpisodes } from "../stored-structure";

/** One story line with its cards. */
export interface Lane {
  lineId: string;
  name: string;
  /** By chapter. */
  cells: ReadonlyMap<number, readonly CausalCard[]>;
  pending: readonly CausalCard[];
  sceneCount: number;
}

/** The lanes from top to bottom. After an edit, those that it did not touch are the same objects, and are not drawn anew. */
export function useLanes(layout: WorkbenchLayout): readonly Lane[] {
  const known = useRef<ReadonlyMap<string, Lane>>(new Map());
  return useMemo(() => {
    const lanes = lanesOf(layout).map((lane) => {
      const before = known.current.get(lane.lineId);
      return before && isSameLane(before, lane) ? before : lane;
    });
    // Holds the reused objects, not the freshly built ones, so a lane keeps its identity through
    // any number of edits elsewhere. Lines that are gone drop out.
    known.current = new Map(lanes.map((lane) => [lane.lineId, lane]));
    return lanes;
  }, [layout]);
}

export function lanesOf({ rows, causalSlots, causalPending }: WorkbenchLayout): Lane[] {
  // Every row gets its map beforehand. Cards of a line that has no row find none and are skipped.
  const cells = new Map(rows.map(({ lineId }) => [lineId, new Map<number, readonly CausalCard[]>()]));
  const pending = new Map<string, readonly CausalCard[]>();
  // A whole stack is filed under the line and column of its first card, so the cards of one slot
  // must agree in both.
  for (const cards of causalSlots.values()) {
    const card = cards[0];
    if (card) cells.get(card.lineId)?.set(card.colValue, cards);
  }
  for (const cards of causalPending.values()) if (cards[0]) pending.set(cards[0].lineId, cards);
  return rows.map(({ lineId, name }) => {
    const lane = { lineId, name, cells: cells.get(lineId) ?? new Map(), pending: pending.get(lineId) ?? NO_CARDS };
    // Waiting scenes count too: chapters with 3 and 1 cards and 2 waiting make a sceneCount of 6.
    const inChapters = [...lane.cells.values()].reduce((count, cards) => count + cards.length, 0);
    return { ...lane, sceneCount: inChapters + lane.pending.length };
  });
}

/**
 * One shared array for all lanes without waiting cards. A new empty array each time would make
 * isSameLane see a change.
 */
const NO_CARDS: readonly CausalCard[] = [];

/** Of any lanes whose cells stay the same objects. */
interface LaneCells {
  name: string;
  cells: ReadonlyMap<number, unknown>;
  pending: unknown;
}

/**
 * As the sizes are equal, going through the chapters of one side is enough. The scene count is not
 * compared, because it follows from the cells and the waiting cards; the line id is matched by the
 * caller.
 */
export function isSameLane(a: LaneCells, b: LaneCells): boolean {
  if (a.name !== b.name || a.pending !== b.pending || a.cells.size !== b.cells.size) return false;
  for (const [chapter, cards] of b.cells) if (a.cells.get(chapter) !== cards) return false;
  return true;
}

/** What the cards show besides their scene. */
export interface SceneMarks {
  issues: ReadonlyMap<string, readonly SceneGraphIssue[]>;
  emotions: StoredPoints;
  pacing: Pacing;
  selectedNodeId: string | null;
  highlighted: ReadonlySet<string>;
}

/**
 * A mark added here must also be compared in showSameMarks, or cards will keep showing its old
 * value.
 */
export const marksOf = (marks: SceneMarks, card: CausalCard) => ({
  issues: marks.issues.get(card.nodeId),
  emotion: marks.emotions.get(card.nodeId),
  pacing: pacingOf(marks.pacing, card),
  selected: marks.selectedNodeId === card.nodeId,
  highlighted: marks.highlighted.has(card.nodeId),
});

/** Whether the cards of a lane look the same under both. */
export function showSameMarks(lane: Lane, a: SceneMarks, b: SceneMarks): boolean {
  if (a === b) return true;
  // Selection is compared as yes or no for each card, not by id, so a change between two scenes of
  // other lanes counts as no change here.
  const isSame = (card: CausalCard) =>
    a.issues.get(card.nodeId) === b.issues.get(card.nodeId) &&
    a.emotions.get(card.nodeId) === b.emotions.get(card.nodeId) &&
    pacingOf(a.pacing, card) === pacingOf(b.pacing, card) &&
    (a.selectedNodeId === card.nodeId) === (b.selectedNodeId === card.nodeId) &&
    a.highlighted.has(card.nodeId) === b.highlighted.has(card.nodeId);
  for (const cards of lane.cells.values()) if (!cards.every(isSame)) return false;
  return lane.pending.every(isSame);
}

export function useSceneMarks(): SceneMarks {
  const { node: issues } = useSceneIssues();
  // While the overlay is off this yields null, so edits to the curve do not cause a redraw through
  // this selector.
  const emotionCurve = useAppStore((state) =>
    state.overlayToggles.emotion ? state.creativeFields.emotion_curve : null,
  );
  const pacingCurve = useAppStore((state) => (state.overlayToggles.pacing ? state.creativeFields.pacing_curve : null));
  const episodes = useEpisodes();
  const points = pacingPoints(pacingCurve);
  const pacing = useMemo(() => ({ points, byChapter: pacingByChapter(points, episodes) }), [points, episodes]);
  const selectedNodeId = useAppStore((state) => state.selectedNodeId);
  const highlightNodeIds = useAppStore((state) => state.highlightNodeIds);
  // Any changed input gives a new object, even if few cards are concerned; the comparison by lane
  // takes care of the rest.
  return useMemo(
    () => ({
      issues,
      emotions: emotionPoints(emotionCurve),
      pacing,
      selectedNodeId,
      highlighted: new Set(highlightNodeIds),
    }),
    [issues, emotionCurve, pacing, selectedNodeId, highlightNodeIds],
  );
}
