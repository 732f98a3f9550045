import type { BrimelDesktop, EpisodesAndChapters } from "@tessary/shared-contracts";
import type { ChapterRecord } from "./chapter-record";

export type EpisodeChapters = NonNullable<EpisodesAndChapters["novel"]>["episode_chapters"];

/** What the project document says of the manuscript. */
export interface StoredNovel {
  chapters: readonly ChapterRecord[];
  /** From episode to chapter, also of files and episodes that are gone. */
  episodeChapters?: EpisodeChapters;
  /** By id, what it said of chapters that it has lost. */
  formerChapters?: ReadonlyMap<string, ChapterRecord>;
}

/**
 * The chapters as the project document holds them: those read last, or written by this window since. What is derived
 * from the chapter files merges with these, never with the list that pages show, and only a list that differs from them
 * is written back.
 */
export interface StoredChapters {
  of(projectPath: string): StoredNovel;
  /** What is not given stays as it was; `formerChapters` are added to those known before. */
  remember(projectPath: string, changes: Partial<StoredNovel>): void;
}

const instances = new WeakMap<BrimelDesktop, StoredChapters>();

export function storedChaptersOf(desktop: BrimelDesktop): StoredChapters {
  const existing = instances.get(desktop);
  if (existing) return existing;
  let stored: { projectPath: string; novel: StoredNovel } | undefined;
  const of = (projectPath: string): StoredNovel =>
    stored?.projectPath === projectPath ? stored.novel : { chapters: [] };
  const created: StoredChapters = {
    of,
    remember: (projectPath, changes) => {
      const before = of(projectPath);
      const formerChapters = new Map([...(changes.formerChapters ?? []), ...(before.formerChapters ?? [])]);
      if (changes.chapters) for (const chapter of before.chapters) formerChapters.set(chapter.id, chapter);
      for (const { id } of changes.chapters ?? []) formerChapters.delete(id);
      stored = { projectPath, novel: { ...before, ...changes, formerChapters } };
    },
  };
  instances.set(desktop, created);
  return created;
}
