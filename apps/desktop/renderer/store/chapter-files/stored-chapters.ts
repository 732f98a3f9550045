import type { BrimelDesktop } from "@tessary/shared-contracts";
import type { ChapterRecord } from "./chapter-record";

/**
 * The chapters as the project document holds them: those read last, or written by this window since. What is derived
 * from the chapter files merges with these, never with the list that pages show, and only a list that differs from them
 * is written back.
 */
export interface StoredChapters {
  of(projectPath: string): readonly ChapterRecord[];
  remember(projectPath: string, chapters: readonly ChapterRecord[]): void;
}

const instances = new WeakMap<BrimelDesktop, StoredChapters>();

export function storedChaptersOf(desktop: BrimelDesktop): StoredChapters {
  const existing = instances.get(desktop);
  if (existing) return existing;
  let stored: { projectPath: string; chapters: readonly ChapterRecord[] } | undefined;
  const created: StoredChapters = {
    of: (projectPath) => (stored?.projectPath === projectPath ? stored.chapters : []),
    remember: (projectPath, chapters) => {
      stored = { projectPath, chapters };
    },
  };
  instances.set(desktop, created);
  return created;
}
