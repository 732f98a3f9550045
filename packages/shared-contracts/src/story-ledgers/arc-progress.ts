import { groupByKey } from "../record-rules/keyed-list";
import type { ArcBeat, ArcKind } from "./arc-registry";

/** An open arc has stalled when its last beat lies more than this many episodes back. */
export const ARC_STAGNATION_CHAPTERS = 10;

export interface ArcSpan {
  fromEpisodeIndex: number;
  toEpisodeIndex: number;
}

export interface StalledArc {
  arcRef: string;
  arcKind: Exclude<ArcKind, "volume">;
  lastBeatEpisodeIndex: number;
  chaptersSinceLastBeat: number;
  span: ArcSpan;
}

/** The episodes from the arc's first beat to its last; undefined for an arc without beats. */
export function deriveArcSpan(beats: readonly ArcBeat[], arcRef: string): ArcSpan | undefined {
  const own = beats.filter((beat) => beat.arcRef === arcRef);
  return own.length > 0 ? spanOf(own) : undefined;
}

/** The beat that closes a volume in this episode. */
export function detectVolumeClosure(beats: readonly ArcBeat[], episodeId: string): ArcBeat | undefined {
  return beats.find((beat) => beat.arcKind === "volume" && beat.action === "close" && beat.episodeId === episodeId);
}

/** Lines and growth arcs that are still open and that no recent chapter has moved. Volumes take their time. */
export function detectArcStagnation(
  beats: readonly ArcBeat[],
  currentEpisodeIndex: number,
  threshold = ARC_STAGNATION_CHAPTERS,
): StalledArc[] {
  const everyBeat = groupByKey(beats, (beat) => beat.arcRef);
  const threads = groupByKey(beats.filter(isThreadBeat), (beat) => beat.arcRef);
  return [...threads].flatMap(([arcRef, threadBeats]) => {
    const [{ arcKind }] = threadBeats;
    const lastBeatEpisodeIndex = spanOf(threadBeats).toEpisodeIndex;
    const chaptersSinceLastBeat = currentEpisodeIndex - lastBeatEpisodeIndex;
    if (chaptersSinceLastBeat <= threshold || threadBeats.some((beat) => beat.action === "close")) return [];
    const span = spanOf(everyBeat.get(arcRef) ?? threadBeats);
    return [{ arcRef, arcKind, lastBeatEpisodeIndex, chaptersSinceLastBeat, span }];
  });
}

function isThreadBeat(beat: ArcBeat): beat is ArcBeat & { arcKind: StalledArc["arcKind"] } {
  return beat.arcKind !== "volume";
}

function spanOf(beats: readonly ArcBeat[]): ArcSpan {
  const indexes = beats.map((beat) => beat.episodeIndex);
  return {
    fromEpisodeIndex: indexes.reduce((lowest, index) => Math.min(lowest, index)),
    toEpisodeIndex: indexes.reduce((highest, index) => Math.max(highest, index)),
  };
}
