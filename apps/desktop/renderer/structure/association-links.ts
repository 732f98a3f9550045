import type { ChipLayout, LayoutChip } from "../store/scene-graph/workbench-layout";
import type { Point } from "./grid-geometry";
import type { SceneInstance } from "./node-hover";

/** A scene's card above and its chip below, on one line. */
export interface AssocCandidate extends SceneInstance {
  /** Its place in reading order contradicts its story time. */
  reordered: boolean;
  spansChapters: boolean;
  crossVolume: boolean;
}

export interface AssocLink extends AssocCandidate {
  from: Point;
  to: Point;
}

export type AssocKind = "anomaly" | "selected" | "minor";

type ChapterVolumes = ReadonlyMap<number, string | null>;

/** What is to be linked: the instance under the pointer, and the selected scene on all its lines. Waiting scenes never are. */
export function assocCandidates(
  { slots }: ChipLayout,
  volumes: ChapterVolumes,
  hovered: SceneInstance | undefined,
  selectedNodeId: string | null,
): AssocCandidate[] {
  const isShown = ({ nodeId, lineId }: LayoutChip) =>
    nodeId === selectedNodeId || (nodeId === hovered?.nodeId && lineId === hovered.lineId);
  const candidates: AssocCandidate[] = [];
  for (const chips of slots.values()) {
    for (const chip of chips) {
      if (!isShown(chip)) continue;
      const { nodeId, lineId, colStart, colEnd, reordered } = chip;
      const crossVolume = chaptersCrossVolume(volumes, colStart, colEnd);
      candidates.push({ nodeId, lineId, reordered, spansChapters: colEnd > colStart, crossVolume });
    }
  }
  return candidates;
}

export function chaptersCrossVolume(volumes: ChapterVolumes, first: number, last: number): boolean {
  const [from, to] = [volumes.get(first), volumes.get(last)];
  return Boolean(from && to) && from !== to;
}

export function classifyAssoc(link: AssocCandidate, selectedNodeId: string | null): AssocKind {
  if (link.reordered || link.spansChapters || link.crossVolume) return "anomaly";
  return link.nodeId === selectedNodeId ? "selected" : "minor";
}

/** Leaves the card downwards and reaches the chip from above. */
export function buildAssocPath(from: Point, to: Point): string {
  const fall = to.y - from.y;
  if (Math.abs(fall) < 0.5) return `M ${from.x} ${from.y} L ${to.x} ${to.y}`;
  return `M ${from.x} ${from.y} C ${from.x} ${from.y + fall / 2} ${to.x} ${to.y - fall / 2} ${to.x} ${to.y}`;
}
