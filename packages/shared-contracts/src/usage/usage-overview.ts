/** Null: there were calls, and no provider reported this count. That is not 0. */
export interface UsageTokens {
  inputTokens: number | null;
  outputTokens: number | null;
  thinkingTokens: number | null;
  cacheReadTokens: number | null;
  totalTokens: number | null;
}

export interface UsageCounts extends UsageTokens {
  calls: number;
  failedCalls: number;
}

export interface UsageWindowTotals extends UsageCounts {
  /** Yuan to the cent; missing when no model in the window has a price. */
  estimatedCost?: number;
}

/** One model on one protocol, whichever keys served it. */
export interface UsageModelRow extends UsageWindowTotals {
  keyIds: string[];
  modelId: string;
  protocol: string;
}

export interface UsageTaskRow extends UsageCounts {
  /** Null for calls without a label. */
  taskType: string | null;
}

/** What the ledger keeps about one call. Null: does not apply, or was not reported. */
export interface RecentCall extends UsageTokens {
  id: number;
  /** Epoch milliseconds at which the call began. */
  ts: number;
  protocol: string;
  keyId: string;
  modelId: string;
  taskType: string | null;
  sessionKey: string | null;
  stream: boolean;
  success: boolean;
  errorKind: string | null;
  errorMessage: string | null;
  latencyMs: number;
  firstDeltaMs: number | null;
  imageCount: number | null;
}

export interface BudgetStatus {
  softCny?: number;
  hardCny?: number;
  /** "soft" warns; "hard" means that further model calls are refused. */
  state: "ok" | "soft" | "hard";
  monthSpentCny: number;
  /** Records of this month may have been deleted already, so that the sum is too low. */
  windowTruncated?: true;
}

export interface UsageOverview {
  today: UsageWindowTotals;
  /** Today and the six days before it. */
  last7d: UsageWindowTotals;
  total: UsageWindowTotals;
  month: UsageWindowTotals;
  /** Missing when the author has set no cap. */
  budget?: BudgetStatus;
  /** Of the last seven days, like `byTask`. */
  byModel: UsageModelRow[];
  byTask: UsageTaskRow[];
  /** Newest first. */
  recent: RecentCall[];
  retentionDays: number;
}

export type UsageClearReply = { ok: true; deleted: number } | { ok: false; error: "operation-failed" };
