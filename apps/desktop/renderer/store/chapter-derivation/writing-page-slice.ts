import type { CreateSlice } from "../create-slice";
import { registerProjectReset } from "../project-reset";

export interface WritingPageSlice {
  /** The session whose chapter run the writing page follows; without one, the page chooses. */
  selectedChainSessionId: string | null;
  /** Whether it shows the run, or the draft that waits for the author. */
  writingPhase: "run" | "review";
  setSelectedChainSessionId(sessionId: string | null): void;
  setWritingPhase(phase: "run" | "review"): void;
}

export const createWritingPageSlice: CreateSlice<WritingPageSlice> = (set) => {
  registerProjectReset(() => set({ selectedChainSessionId: null, writingPhase: "run" }));

  return {
    selectedChainSessionId: null,
    writingPhase: "run",
    setSelectedChainSessionId: (selectedChainSessionId) => set({ selectedChainSessionId }),
    setWritingPhase: (writingPhase) => set({ writingPhase }),
  };
};
