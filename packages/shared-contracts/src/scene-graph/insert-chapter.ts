import { type EpisodeAction, type EpisodeOutline, newEpisode } from "../story-planning/episode-outlines";
import type { SceneGraphAction } from "./scene-actions";
import type { SceneNode } from "./scene-records";

/** The chapter of a scene that waits for one. */
export const PENDING_CHAPTER_SENTINEL = 999_999;

/** Whole and from 0, as story times, chapters and positions are written. */
export const clampStoryTime = (value: number | undefined): number =>
  value !== undefined && Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0;

/** One above the greatest number in use; ids of another form do not count. */
export function nextIdWithPrefix(prefix: string, records: readonly { id: string }[]): string {
  const start = `${prefix}-`;
  const numbers = records
    .filter(({ id }) => id.startsWith(start) && /^\d+$/.test(id.slice(start.length)))
    .map(({ id }) => Number(id.slice(start.length)))
    .filter(Number.isSafeInteger);
  return `${start}${numbers.reduce((most, number) => Math.max(most, number), 0) + 1}`;
}

/** Never one that a chapter was written under, though the episode is gone: text and ledgers would pass to the new one. */
export function newEpisodeId(episodes: readonly { id: string }[], episodeChapters: object = {}): string {
  return nextIdWithPrefix("ep", [...episodes, ...Object.keys(episodeChapters).map((id) => ({ id }))]);
}

export interface ChapterInsertion {
  episodeActions: EpisodeAction[];
  sceneActions: SceneGraphAction[];
}

type NewEpisode = Pick<EpisodeOutline, "id" | "title"> & Partial<Pick<EpisodeOutline, "status" | "phase_ref">>;
type PlacedEpisode = Pick<EpisodeOutline, "id" | "index"> & Partial<EpisodeOutline>;

/**
 * Makes room for a chapter: episodes and scenes from there on move up by one, and written chapters with their episodes.
 * Unless it is said, the new one belongs to the same part of the outline as the one that it is put before.
 */
export function buildInsertChapterActions(
  scenes: readonly (Pick<SceneNode, "id"> & Partial<SceneNode>)[],
  episodes: readonly PlacedEpisode[],
  insertAt: number,
  { id: episodeId, title, status = "planned", phase_ref }: NewEpisode,
): ChapterInsertion {
  const chapter = clampStoryTime(insertAt);
  const later = episodes.filter(({ index }) => index >= chapter);
  const [next] = later.toSorted((one, other) => one.index - other.index);
  const phase = phase_ref ?? next?.phase_ref;

  const episodeActions = later.map(
    ({ id, index }): EpisodeAction => ({ op: "update_episode", episodeId: id, patch: { index: index + 1 } }),
  );
  episodeActions.push({
    op: "add_episode",
    episode: newEpisode({
      id: episodeId,
      index: chapter,
      title,
      ...(phase && { phase_ref: phase }),
      status,
    }),
  });

  const laterIds = new Set(later.map(({ id }) => id));
  const sceneActions: SceneGraphAction[] = [];
  for (const { id, presentationOrder: order, presentationSpans: spans = [] } of scenes) {
    if (!Number.isFinite(order?.chapter)) continue;
    const present = clampStoryTime(order?.chapter);
    const isMoved = present >= chapter && present !== PENDING_CHAPTER_SENTINEL;
    const rest = spans.findIndex((span) => laterIds.has(span.episodeId));
    // A scene that stretches over the place is also told in the new chapter.
    const isWider = rest > 0;
    if (!isMoved && !isWider) continue;
    sceneActions.push({
      op: "update_scene",
      scene: {
        id,
        ...(isMoved && { presentationOrder: { chapter: present + 1, pos: clampStoryTime(order?.pos) } }),
        ...(isWider && { presentationSpans: spans.toSpliced(rest, 0, { episodeId, pos: 0 }) }),
      },
    });
  }
  return { episodeActions, sceneActions };
}
