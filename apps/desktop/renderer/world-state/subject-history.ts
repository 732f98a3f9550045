import {
  type FoldedState,
  groupByKey,
  reduceSubject,
  type WorldAnchorRow,
  type WorldIssue,
  type WorldPatch,
} from "@tessary/shared-contracts";
import { type AxisCounts, type AxisOn, ZERO_AXIS_COUNTS } from "./axes";
import { buildSnapshotEntries, type SnapshotEntry } from "./snapshot-entries";

/** What the subject view narrows a history by. */
interface HistoryFilter {
  axisOn: AxisOn;
  /** A place in the subject's state: changes of it and of everything below it. */
  pathFilter: string | null;
  /** The replay point; null for now. */
  asOfT: number | null;
}

export interface TimeBlock {
  t: number;
  anchor: WorldAnchorRow | undefined;
  patches: WorldPatch[];
}

export function countAxes(patches: readonly WorldPatch[]): AxisCounts {
  const counts = { ...ZERO_AXIS_COUNTS };
  for (const { axis } of patches) counts[axis]++;
  return counts;
}

export interface SubjectSnapshot {
  entries: SnapshotEntry[];
  /** By path; the last one of a path counts. */
  issues: Map<string, WorldIssue>;
}

export function snapshotAt(patches: readonly WorldPatch[], subjectId: string, asOfT: number | null): SubjectSnapshot {
  const { state, issues }: FoldedState = reduceSubject(patches, subjectId, asOfT ?? undefined);
  return {
    entries: buildSnapshotEntries(patches, asOfT, state),
    issues: new Map(issues.map((issue) => [issue.path, issue])),
  };
}

/** The changes to show, the newest moment first, and how many lie behind the replay point. */
export function arrangeHistory(
  patches: readonly WorldPatch[],
  anchors: readonly WorldAnchorRow[],
  { axisOn, pathFilter, asOfT }: HistoryFilter,
) {
  const ofAxes = patches.filter(({ axis }) => axisOn[axis]);
  const visible = pathFilter === null ? ofAxes : ofAxes.filter(({ path }) => isAtOrBelow(path, pathFilter));
  const isReached = ({ storyTime }: WorldPatch) => asOfT === null || storyTime <= asOfT;
  const anchorAt = new Map(anchors.map((anchor) => [anchor.t, anchor]));
  const blocks: TimeBlock[] = [...groupByKey(visible.filter(isReached), ({ storyTime }) => storyTime)]
    .map(([t, ofMoment]) => ({ t, anchor: anchorAt.get(t), patches: ofMoment }))
    .toSorted((a, b) => b.t - a.t);
  const laterCount = ofAxes.filter((patch) => !isReached(patch)).length;
  return { blocks, laterCount, hasVisible: visible.length > 0 };
}

const isAtOrBelow = (path: string, pointer: string): boolean => path === pointer || path.startsWith(`${pointer}/`);
