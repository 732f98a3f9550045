import type { CreateSlice } from "../create-slice";
import { randomLetters } from "../random-letters";

export interface OutputEntry {
  id: string;
  /** What it comes from, such as "image" or "model". */
  scope: string;
  /** Such as "info", "success" or "error"; the panel colours the line by it. */
  level: string;
  message: string;
  detail?: string;
  /** ISO 8601. */
  timestamp: string;
}

export interface OutputSlice {
  /** Newest first. Stays when another project opens. */
  outputEntries: OutputEntry[];
  appendOutputEntry(entry: Omit<OutputEntry, "id" | "timestamp"> & { timestamp?: string }): void;
  clearOutputEntries(): void;
}

const MAX_ENTRIES = 120;

export const createOutputSlice: CreateSlice<OutputSlice> = (set) => ({
  outputEntries: [],
  appendOutputEntry(entry) {
    const timestamp = entry.timestamp ?? new Date().toISOString();
    const added = { ...entry, timestamp, id: `${timestamp}-${randomLetters(6)}` };
    set(({ outputEntries }) => ({ outputEntries: [added, ...outputEntries].slice(0, MAX_ENTRIES) }));
  },
  clearOutputEntries: () => set({ outputEntries: [] }),
});
