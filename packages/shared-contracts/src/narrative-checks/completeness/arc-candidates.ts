/*
 * Condenses each stored growth curve into counts, episode ids and filled texts, and measures them
 * against the chapters already written. Curves come in as they were stored, so lists and texts
 * pass through tolerant readers before they are counted. The result keeps the order of the curves,
 * and no curves at all give an empty list.
 */
import { givenFields } from "../../record-rules/given-fields";
import type { StoredGrowthCurve } from "../../story-ledgers/stored-growth-curves";
import { listOf, recordsIn, textsIn, textUnlessEmpty } from "../../text/record";

/** A character's growth, with what the written chapters have touched of it. */
export interface ArcCandidate {
  character_id: string;
  name?: string;
  start_state: string;
  wound_or_lack?: string;
  desire?: string;
  need?: string;
  turningPointCount: number;
  /** Written episodes among those of the turning points. */
  turningPointsTouchedWritten: number;
  turningPointEpisodeIds: string[];
  regressionCount: number;
  end_state?: string;
  /** The curve's own episodes, as far as they are written. */
  linkedEpisodeIds: string[];
}

export function collectArcCandidates(
  growthCurves: readonly StoredGrowthCurve[] | null | undefined,
  writtenEpisodeIds: Iterable<string>,
  names: ReadonlyMap<string, string> = new Map(),
): ArcCandidate[] {
  // Built once, since the ids may come from an iterator that can be walked only one time, while
  // every curve needs them.
  const written = new Set(writtenEpisodeIds);
  return (growthCurves ?? []).map((curve) => {
    // Points linked to [e1, e5] and [e1] give [e1, e5]. With e1 and e2 written, one of these is
    // touched. Unwritten episodes stay in the list itself.
    const turningPointEpisodeIds = [
      ...new Set(recordsIn(curve.turning_points).flatMap((point) => textsIn(point.linked_episode_ids))),
    ];
    return givenFields({
      character_id: curve.character_id,
      name: names.get(curve.character_id),
      start_state: curve.start_state,
      wound_or_lack: textUnlessEmpty(curve.wound_or_lack),
      desire: textUnlessEmpty(curve.desire),
      need: textUnlessEmpty(curve.need),
      turningPointCount: listOf(curve.turning_points).length,
      turningPointsTouchedWritten: turningPointEpisodeIds.filter((id) => written.has(id)).length,
      turningPointEpisodeIds,
      regressionCount: listOf(curve.regressions).length,
      end_state: textUnlessEmpty(curve.end_state),
      linkedEpisodeIds: textsIn(curve.linked_episode_ids).filter((id) => written.has(id)),
    });
  });
}
