/*
 * Holds the save status and the time of the last save; it saves nothing itself. Other code sets
 * both, and a project reset puts them back.
 */
import type { CreateSlice } from "../create-slice";
import { registerProjectReset } from "../project-reset";

export type SaveStatus = "idle" | "saving" | "saved" | "error";

export interface AutoSaveSlice {
  saveStatus: SaveStatus;
  /** Milliseconds since the epoch. */
  lastSavedAt: number | null;
  setSaveStatus(status: SaveStatus): void;
  setLastSavedAt(time: number | null): void;
}

export const createAutoSaveSlice: CreateSlice<AutoSaveSlice> = (set) => {
  // Each created store adds its own reset, which stays registered.
  registerProjectReset(() => set({ saveStatus: "idle", lastSavedAt: null }));

  return {
    saveStatus: "idle",
    lastSavedAt: null,
    setSaveStatus: (saveStatus) => set({ saveStatus }),
    setLastSavedAt: (lastSavedAt) => set({ lastSavedAt }),
  };
};
