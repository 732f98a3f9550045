import { setTimeout as wait } from "node:timers/promises";
import { ProtocolHttpError } from "../failures/protocol-errors";

export const RETRYABLE_STATUS_CODES: ReadonlySet<number> = new Set([429, 500, 502, 503, 504, 529]);

/** A provider that asks for more patience than this is not asked again by the same call. */
const LONGEST_PAUSE_MS = 60_000;

export interface RetryOptions {
  maxAttempts?: number;
  baseDelayMs?: number;
  signal?: AbortSignal;
}

/** Runs the operation again after a passing failure, waiting twice as long each time, or as long as the provider asks. */
export async function withRetry<Result>(
  operation: () => Promise<Result>,
  { maxAttempts = 2, baseDelayMs = 800, signal }: RetryOptions = {},
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await operation();
    } catch (error) {
      if (attempt >= maxAttempts || signal?.aborted || !isRetryableProtocolError(error)) throw error;
      await retryPause(error, baseDelayMs * 2 ** (attempt - 1), signal);
    }
    signal?.throwIfAborted();
  }
}

/** Waits before the call that failed is made again. Ends early, and without failing, when the signal aborts. */
export async function retryPause(failure: unknown, delayMs: number, signal?: AbortSignal): Promise<void> {
  await wait(Math.max(delayMs, askedPauseMs(failure) ?? 0), undefined, { signal }).catch(() => undefined);
}

/** How long the provider wants to be left alone, if it says so. */
export function askedPauseMs(failure: unknown): number | undefined {
  return failure instanceof ProtocolHttpError ? failure.retryAfterMs : undefined;
}

/** Whether the same request may well succeed a moment later. A time limit of our own that ran out does not count. */
export function isRetryableProtocolError(error: unknown): boolean {
  if (error instanceof ProtocolHttpError) {
    return RETRYABLE_STATUS_CODES.has(error.status) && (error.retryAfterMs ?? 0) <= LONGEST_PAUSE_MS;
  }
  if (!(error instanceof Error)) return false;
  const gotNoResponse = error instanceof TypeError && error.message.includes("fetch");
  return gotNoResponse || error.name === "ConnectTimeoutError";
}
