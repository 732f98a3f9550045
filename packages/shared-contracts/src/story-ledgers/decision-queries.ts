import type { StoryDecision, StoryDecisionStatus } from "./story-decisions";

export interface RelevantDecisionOptions {
  status: StoryDecisionStatus;
  /** Adds this episode's decisions to those of the whole story. */
  episodeId?: string;
  /** Takes the decisions of every episode. */
  includeEpisodeScoped?: boolean;
  newestFirst?: boolean;
}

export function collectRelevantDecisions(
  decisions: readonly StoryDecision[] | undefined,
  { status, episodeId, includeEpisodeScoped = false, newestFirst = false }: RelevantDecisionOptions,
): StoryDecision[] {
  const relevant = (decisions ?? []).filter(
    (decision) =>
      decision.status === status &&
      (includeEpisodeScoped || decision.relatedEpisodeId === undefined || decision.relatedEpisodeId === episodeId),
  );
  return newestFirst ? relevant.sort(byNewest) : relevant;
}

/** Times are ISO texts, which sort as they stand; no locale may have a say. */
function byNewest(a: StoryDecision, b: StoryDecision): number {
  if (a.createdAt === b.createdAt) return 0;
  return a.createdAt < b.createdAt ? 1 : -1;
}

export interface DanglingSuperseded {
  id: string;
  supersededBy: string;
}

/** Decisions whose successor is not in the record. Only hand-edited documents and drafts that name a successor have them. */
export function findDanglingSuperseded(decisions: readonly StoryDecision[]): DanglingSuperseded[] {
  const known = new Set(decisions.map((decision) => decision.id));
  return decisions.flatMap(({ id, supersededBy }) =>
    supersededBy === undefined || known.has(supersededBy) ? [] : [{ id, supersededBy }],
  );
}
