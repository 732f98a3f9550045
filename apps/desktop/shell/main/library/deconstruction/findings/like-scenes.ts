import { compareCodeUnits } from "@tessary/shared-contracts";
import type { ChapterCast } from "./appearances";

const DECON_SCENE_CLUSTER_JACCARD = 0.6;

export interface LikeScenes {
  chapters: number[];
  sharedEntities: string[];
}

/** Chapters with about the same people: the author may have told one situation twice. */
export function clusterDeconSameScenes(
  chapters: readonly ChapterCast[],
  threshold = DECON_SCENE_CLUSTER_JACCARD,
): LikeScenes[] {
  const taken = new Set<ChapterCast>();
  return chapters.flatMap((seed, at) => {
    if (taken.has(seed)) return [];
    const later = chapters.slice(at + 1).filter((other) => !taken.has(other));
    const members = [seed, ...later.filter(({ names }) => jaccard(seed.names, names) >= threshold)];
    const shared = [...seed.names].filter((name) => members.every(({ names }) => names.has(name)));
    if (members.length < 2 || shared.length === 0) return [];
    for (const member of members) taken.add(member);
    return [{ chapters: members.map(({ index }) => index), sharedEntities: shared.sort(compareCodeUnits) }];
  });
}

/** Of all names in two chapters, the share that both have. */
export function jaccard(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  let shared = 0;
  for (const name of a) if (b.has(name)) shared += 1;
  return shared === 0 ? 0 : shared / (a.size + b.size - shared);
}
