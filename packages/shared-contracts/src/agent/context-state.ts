/** What a session remembers of its compactions, which delete no message. Every change makes a new record. */
export interface ContextState {
  compactionCount: number;
  /** Messages summarised by all compactions together. */
  totalCompactedMessages: number;
  /** Factor from estimated to reported prompt tokens; 1 at the start. */
  tokenCalibrationRatio: number;
  /** Tells a model what was said up to `compactedThrough`. */
  compactedSummary?: string;
  /** The id of a message. Earlier versions deleted what they had summarised, and named none. */
  compactedThrough?: string;
  lastCompactionAt?: number;
  /** SHA-256 of the last state note that was appended. */
  lastSessionStateNoteHash?: string;
}

/** A text that travels ahead of the conversation with every request. */
export interface PinnedContextItem {
  id: string;
  /** Shown in the item's heading. */
  type: string;
  label: string;
  content: string;
  /** Higher comes first. */
  priority: number;
  createdAt: number;
  /** "auto" for items that the system maintains. */
  source: string;
}

/** How full the model's window is, for the author's gauge. */
export interface ContextUsage {
  usedTokens: number;
  /** Null when no window is configured. */
  windowTokens: number | null;
  /** Where compaction begins, in percent of the window. */
  redlinePercent: number;
}
