import type { GenerationLane, GenerationUsage, ModelProtocol } from "@tessary/shared-contracts";

export const LEDGER_ERROR_MESSAGE_CHAR_CAP = 500;

/** One call attempt in the usage ledger. A counter that the provider did not report stays absent; it is never 0. */
export interface GenerationCallRecord {
  /** Epoch milliseconds at which the call began. */
  ts: number;
  protocol: ModelProtocol;
  keyId: string;
  modelId: string;
  /** Task slot or pipeline that made the call. */
  taskType?: string;
  lane?: GenerationLane;
  sessionKey?: string;
  stream: boolean;
  success: boolean;
  errorKind?: string;
  errorMessage?: string;
  inputTokens?: number;
  outputTokens?: number;
  thinkingTokens?: number;
  cacheReadTokens?: number;
  totalTokens?: number;
  latencyMs: number;
  /** From the start to the first streamed piece. */
  firstDeltaMs?: number;
  /** Shared by all records of one logical call. */
  callId?: string;
  sessionId?: string;
  /** Images asked for, whether they came or not. */
  imageCount?: number;
}

export type GenerationUsageSink = (record: GenerationCallRecord) => void;

let usageSink: GenerationUsageSink | undefined;

/** Without a sink, records are dropped. */
export function setGenerationUsageSink(sink?: GenerationUsageSink): void {
  usageSink = sink;
}

export function dispatchGenerationCallRecord(record: GenerationCallRecord): void {
  try {
    usageSink?.(record);
  } catch (error) {
    console.warn("[model-protocols] generation usage sink threw (best-effort metering; call result unaffected)", error);
  }
}

export function usageToLedgerTokenFields(usage: GenerationUsage | undefined) {
  return {
    inputTokens: usage?.promptTokens,
    outputTokens: usage?.completionTokens,
    thinkingTokens: usage?.thinkingTokens,
    cacheReadTokens: usage?.cacheReadTokens,
    totalTokens: usage?.totalTokens,
  };
}

export function truncateForLedger(text: string): string {
  return text.slice(0, LEDGER_ERROR_MESSAGE_CHAR_CAP);
}
