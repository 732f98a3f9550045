import type { CreateSlice } from "../create-slice";
import { registerProjectReset } from "../project-reset";

/** What the author did with the findings that the agent panel shows as cards. */
export interface InsightInteractionSlice {
  /** By `insightDismissKey`. */
  dismissed: Record<string, true>;
  /** A text that a finding hands to the agent's input. */
  draftPreset: string | null;

  dismissInsight(key: string): void;
  clearAll(): void;
  presetDraft(text: string): void;
  /** Opens the agent panel, and the author can type there. */
  turnToAgent(): void;
  /** Gives the text once. */
  consumeDraft(): string | null;
}

export const insightDismissKey = (source: string, title: string, quote = ""): string => `${source}\n${title}\n${quote}`;

export const createInsightInteractionSlice: CreateSlice<InsightInteractionSlice> = (set, get) => {
  registerProjectReset(() => set({ dismissed: {}, draftPreset: null }));

  return {
    dismissed: {},
    draftPreset: null,

    dismissInsight: (key) => set(({ dismissed }) => ({ dismissed: { ...dismissed, [key]: true } })),
    clearAll: () => set({ dismissed: {} }),
    presetDraft: (draftPreset) => set({ draftPreset }),
    turnToAgent() {
      get().setAgentPanelOpen(true);
      get().presetDraft("");
    },
    consumeDraft() {
      const { draftPreset } = get();
      if (draftPreset !== null) set({ draftPreset: null });
      return draftPreset;
    },
  };
};
