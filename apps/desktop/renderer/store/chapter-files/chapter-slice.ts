import { type ChapterCandidate, isFilledText, type ModelRef, recordOf } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { registerProjectReset } from "../project-reset";
import { storage } from "../storage";
import type { ChapterRecord } from "./chapter-record";
import { createChapterWriteBack } from "./write-back";

const MODEL_KEY = "selectedNovelRef";

export interface MemoryEntry {
  id: string;
}

/** The written chapters of the open project, and the one that the author has chosen. */
export interface NovelChapterSlice {
  /** By `sortOrder`. */
  novelChapters: readonly ChapterRecord[];
  activeChapterId: string | null;
  /** Chapters are written by runs of the agents, which stage their drafts as patches: no run here produces one. */
  chapterCandidate: ChapterCandidate | null;
  chapterCandidateStatus: "idle" | "running" | "rejected" | "failed";
  /** The key of a text, or a message. */
  chapterCandidateError: string | null;
  memoryEntries: readonly MemoryEntry[];
  selectedNovelRef: ModelRef | null;

  /** The project document follows in the background. */
  setNovelChapters(chapters: readonly ChapterRecord[]): void;
  /** Resolves when the project document has followed, or has refused to. */
  whenChaptersWritten(): Promise<void>;
  moveNovelChapter(fromIndex: number, toIndex: number): void;
  selectChapter(chapterId: string): void;
  startChapterRun(chapterId: string, mode: string, instruction: string): Promise<void>;
  acceptChapterCandidate(): Promise<void>;
  rejectChapterCandidate(): void;
  setMemoryEntries(entries: readonly MemoryEntry[]): void;
  setSelectedNovelRef(ref: ModelRef | null): void;
}

const NO_CANDIDATE = { chapterCandidate: null, chapterCandidateStatus: "idle", chapterCandidateError: null } as const;

export const createNovelChapterSlice: CreateSlice<NovelChapterSlice> = (set, get, desktop) => {
  const writeBack = createChapterWriteBack(set, get, desktop);
  // Writes nothing: the next project's list comes with its own document.
  registerProjectReset(() => set({ novelChapters: [], activeChapterId: null, memoryEntries: [], ...NO_CANDIDATE }));

  return {
    novelChapters: [],
    activeChapterId: null,
    ...NO_CANDIDATE,
    memoryEntries: [],
    selectedNovelRef: storedModelRef(),

    setNovelChapters(chapters) {
      set({ novelChapters: chapters.toSorted((a, b) => a.sortOrder - b.sortOrder) });
      writeBack.schedule();
    },
    whenChaptersWritten: writeBack.settled,
    moveNovelChapter(fromIndex, toIndex) {
      const { novelChapters } = get();
      const moved = novelChapters[fromIndex];
      if (!moved || !novelChapters[toIndex] || fromIndex === toIndex) return;
      const reordered = novelChapters.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, moved);
      set({ novelChapters: reordered.map((chapter, sortOrder) => ({ ...chapter, sortOrder })) });
      writeBack.schedule();
    },
    selectChapter: (activeChapterId) => set({ activeChapterId, ...NO_CANDIDATE }),

    async startChapterRun(activeChapterId) {
      const fail = (chapterCandidateError: string) => set({ chapterCandidateStatus: "failed", chapterCandidateError });
      if (!get().currentProject?.path) return fail("novelChapter.noProject");
      set({ activeChapterId, ...NO_CANDIDATE, chapterCandidateStatus: "running" });
      fail("novelChapter.noCandidate");
    },
    // There never is one to accept.
    acceptChapterCandidate: async () => undefined,
    rejectChapterCandidate: () => set({ ...NO_CANDIDATE, chapterCandidateStatus: "rejected" }),

    setMemoryEntries: (entries) => set({ memoryEntries: [...entries] }),
    setSelectedNovelRef(selectedNovelRef) {
      set({ selectedNovelRef });
      if (selectedNovelRef) storage.set(MODEL_KEY, selectedNovelRef);
      else storage.remove(MODEL_KEY);
    },
  };
};

function storedModelRef(): ModelRef | null {
  const { keyId, modelId } = recordOf(storage.get(MODEL_KEY)) ?? {};
  return isFilledText(keyId) && isFilledText(modelId) ? { keyId, modelId } : null;
}
