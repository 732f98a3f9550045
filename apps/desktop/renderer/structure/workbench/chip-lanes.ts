import {
  type ChipLayout,
  type LayoutChip,
  PENDING_COLUMN_SENTINEL,
  WORKBENCH_GEOMETRY,
  type WorkbenchLayout,
} from "../../store/scene-graph/workbench-layout";
import { estimateChipHeight, packLaneChips } from "./pack-lane";

export type ChapterChip = Extract<LayoutChip, { pending: false }>;
export type PendingChip = Extract<LayoutChip, { pending: true }>;

/** One story line with its chips. */
export interface ChipLane {
  lineId: string;
  name: string;
  /** By the chapter in which they begin. */
  cells: ReadonlyMap<number, readonly ChapterChip[]>;
  pending: readonly PendingChip[];
  /** The chapter in which each scene begins; -1 while it waits for one. */
  columnByNode: ReadonlyMap<string, number>;
}

/** The lanes from top to bottom. */
export function chipLanes(rows: WorkbenchLayout["rows"], { slots, pendingByLine }: ChipLayout): ChipLane[] {
  const cells = new Map(rows.map(({ lineId }) => [lineId, new Map<number, readonly ChapterChip[]>()]));
  for (const chips of slots.values()) {
    const chip = chips[0];
    if (chip) cells.get(chip.lineId)?.set(chip.colStart, chips);
  }
  return rows.map(({ lineId, name }) => {
    const lane = {
      lineId,
      name,
      cells: cells.get(lineId) ?? new Map(),
      pending: pendingByLine.get(lineId) ?? NO_CHIPS,
    };
    const columnByNode = new Map<string, number>();
    for (const { nodeId, colStart } of chapterChips(lane)) columnByNode.set(nodeId, colStart);
    for (const { nodeId } of lane.pending) columnByNode.set(nodeId, PENDING_COLUMN_SENTINEL);
    return { ...lane, columnByNode };
  });
}

const NO_CHIPS: readonly PendingChip[] = [];

export const chapterChips = ({ cells }: Pick<ChipLane, "cells">): ChapterChip[] => [...cells.values()].flat();

/** Under the chips of a waiting stack that scrolls, in pixels. */
const PENDING_STACK_HEIGHT = 120;
const PENDING_PADDING = 8;
/** A waiting chip is as wide as two chapters, and its title gets as many characters as in seven. */
const PENDING_SPAN = 7;

/** The height that a lane keeps while not all of its chips are drawn, so that the page does not move as it scrolls. */
export function reservedLaneHeight(lane: ChipLane): number {
  const { laneHeight } = packLaneChips(
    chapterChips(lane).map((chip) => ({ ...chip, title: chip.title || chip.nodeId })),
  );
  const { pending } = lane;
  const stack =
    pending.length > WORKBENCH_GEOMETRY.pendingStackVisibleCount
      ? PENDING_STACK_HEIGHT
      : pending.reduce((sum, { title, nodeId }) => sum + estimateChipHeight(title || nodeId, PENDING_SPAN) + 2, 0);
  return Math.max(laneHeight, stack + PENDING_PADDING);
}
