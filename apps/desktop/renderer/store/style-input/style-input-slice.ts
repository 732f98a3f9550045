import type { CreateSlice } from "../create-slice";
import { registerProjectReset } from "../project-reset";

export interface StyleInputDraft {
  fragment: string;
  notes: string;
}

/** The agent asks for a sample of the author's style. */
export interface StyleInputSlice {
  pendingStyleInput: { prompt?: string } | null;
  /** What the author has written for it. It outlives a request that is cancelled. */
  styleInputDraft: StyleInputDraft;

  /** Left out while another request waits. */
  requestStyleInput(prompt?: string): void;
  clearStyleInput(): void;
  setStyleInputDraft(patch: Partial<StyleInputDraft>): void;
  clearStyleInputDraft(): void;
}

export const EMPTY_DRAFT: StyleInputDraft = { fragment: "", notes: "" };

export const createStyleInputSlice: CreateSlice<StyleInputSlice> = (set, get) => {
  registerProjectReset(() => set({ pendingStyleInput: null, styleInputDraft: EMPTY_DRAFT }));

  return {
    pendingStyleInput: null,
    styleInputDraft: EMPTY_DRAFT,

    requestStyleInput(prompt) {
      if (!get().pendingStyleInput) set({ pendingStyleInput: { prompt } });
    },
    clearStyleInput: () => set({ pendingStyleInput: null }),
    setStyleInputDraft: (patch) =>
      set(({ styleInputDraft }) => ({ styleInputDraft: { ...styleInputDraft, ...patch } })),
    clearStyleInputDraft: () => set({ styleInputDraft: EMPTY_DRAFT }),
  };
};
