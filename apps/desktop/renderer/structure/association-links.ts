import type { Point } from "./grid-geometry";
import type { SceneInstance } from "./node-hover";
import type { ChapterChip } from "./workbench/chip-lanes";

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
  chips: ReadonlyMap<string, readonly ChapterChip[]>,
  volumes: ChapterVolumes,
  hovered: SceneInstance | undefined,
  selectedNodeId: string | null,
): AssocCandidate[] {
  const ofScene = (nodeId: string | null | undefined) => chips.get(nodeId ?? "") ?? [];
  const isSelectedHovered = hovered?.nodeId === selectedNodeId;
  const shown = [
    ...ofScene(selectedNodeId),
    ...(isSelectedHovered ? [] : ofScene(hovered?.nodeId).filter(({ lineId }) => lineId === hovered?.lineId)),
  ];
  return shown.map(({ nodeId, lineId, colStart, colEnd, reordered }) => {
    const crossVolume = chaptersCrossVolume(volumes, colStart, colEnd);
    return { nodeId, lineId, reordered, spansChapters: colEnd > colStart, crossVolume };
  });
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
