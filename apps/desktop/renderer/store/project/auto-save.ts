import type { CreateSlice } from "../create-slice";
import { registerProjectReset } from "../project-reset";

export type SaveStatus = "idle" | "saving" | "saved" | "error";

export interface AutoSaveSlice {
  autoSaveEnabled: boolean;
  saveStatus: SaveStatus;
  /** Milliseconds since the epoch. */
  lastSavedAt: number | null;
  setAutoSaveEnabled(enabled: boolean): void;
  setSaveStatus(status: SaveStatus): void;
  setLastSavedAt(time: number | null): void;
}

export const createAutoSaveSlice: CreateSlice<AutoSaveSlice> = (set) => {
  registerProjectReset(() => set({ saveStatus: "idle", lastSavedAt: null }));

  return {
    autoSaveEnabled: true,
    saveStatus: "idle",
    lastSavedAt: null,
    setAutoSaveEnabled: (autoSaveEnabled) => set({ autoSaveEnabled }),
    setSaveStatus: (saveStatus) => set({ saveStatus }),
    setLastSavedAt: (lastSavedAt) => set({ lastSavedAt }),
  };
};
