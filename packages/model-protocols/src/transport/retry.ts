import { setTimeout as wait } from "node:timers/promises";
import { ProtocolHttpError } from "../failures/protocol-errors";

export const RETRYABLE_STATUS_CODES: ReadonlySet<number> = new Set([429, 500, 502, 503, 504]);

export interface RetryOptions {
  maxAttempts?: number;
  baseDelayMs?: number;
  signal?: AbortSignal;
}

/** Runs the operation again after a passing failure, waiting twice as long each time. */
export async function withRetry<Result>(
  operation: () => Promise<Result>,
  { maxAttempts = 2, baseDelayMs = 800, signal }: RetryOptions = {},
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await operation();
    } catch (error) {
      if (attempt >= maxAttempts || signal?.aborted || !isRetryableProtocolError(error)) throw error;
    }
    await retryPause(baseDelayMs * 2 ** (attempt - 1), signal);
    signal?.throwIfAborted();
  }
}

/** Ends early, and without failing, when the signal aborts. */
export async function retryPause(ms: number, signal?: AbortSignal): Promise<void> {
  await wait(ms, undefined, { signal }).catch(() => undefined);
}

/** Whether the same request may well succeed a moment later. A time limit of our own that ran out does not count. */
export function isRetryableProtocolError(error: unknown): boolean {
  if (error instanceof ProtocolHttpError) return RETRYABLE_STATUS_CODES.has(error.status);
  if (!(error instanceof Error)) return false;
  const gotNoResponse = error instanceof TypeError && error.message.includes("fetch");
  return gotNoResponse || error.name === "ConnectTimeoutError";
}
