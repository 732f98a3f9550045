import type { ModelRef, ResolvedModel } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";

const BREAKER_WINDOW_MS = 60_000;
const BREAKER_THRESHOLD = 5;
const BREAKER_COOLDOWN_MS = 60_000;

/** Times in milliseconds of the wall clock. */
export interface BreakerState {
  /** Of the current window, oldest first. */
  failures: readonly number[];
  /** Missing while the circuit is closed. */
  openedAt?: number;
}

export type BreakerVerdict = { state: "closed" | "half-open" } | { state: "open"; cooldownLeftMs: number };

const UNTROUBLED: BreakerState = { failures: [] };

function breakerVerdict({ openedAt }: BreakerState, now: number): BreakerVerdict {
  if (openedAt === undefined) return { state: "closed" };
  const sinceOpening = now - openedAt;
  // A clock that was set back must not keep the circuit open for longer.
  if (sinceOpening < 0 || sinceOpening >= BREAKER_COOLDOWN_MS) return { state: "half-open" };
  return { state: "open", cooldownLeftMs: BREAKER_COOLDOWN_MS - sinceOpening };
}

function recordEligibleFailure({ failures, openedAt }: BreakerState, now: number): BreakerState {
  if (openedAt !== undefined) return { failures: [], openedAt: now };
  const recent = [...failures, now].filter((at) => at > now - BREAKER_WINDOW_MS);
  return recent.length >= BREAKER_THRESHOLD ? { failures: [], openedAt: now } : { failures: recent };
}

export type CircuitBreaker = ReturnType<typeof createCircuitBreaker>;

/**
 * Spares a model that keeps failing, and the author the wait for it. After the cool-down calls pass again, and the first
 * that ends decides. A model is all that the author has entered for it: with another key or address it begins anew. A
 * fault in here never stops a call.
 */
export function createCircuitBreaker(log: Logger, now: () => number = Date.now) {
  const states = new Map<string, BreakerState>();
  const nameOf = (model: ResolvedModel) => JSON.stringify(model);

  const guarded = <Result>({ keyId, modelId }: ModelRef, fault: string, work: () => Result): Result | undefined => {
    try {
      return work();
    } catch (error) {
      log.warn({ err: errorMessage(error), keyId, modelId }, `circuit breaker ${fault}`);
      return undefined;
    }
  };

  return {
    verdictFor: (model: ResolvedModel): BreakerVerdict =>
      guarded(model, "verdict threw — treating as closed (call proceeds)", () =>
        breakerVerdict(states.get(nameOf(model)) ?? UNTROUBLED, now()),
      ) ?? { state: "closed" },

    recordFailureFor(model: ResolvedModel): void {
      guarded(model, "failure record threw — failure not counted", () => {
        const before = states.get(nameOf(model)) ?? UNTROUBLED;
        const after = recordEligibleFailure(before, now());
        states.set(nameOf(model), after);
        if (after.openedAt !== undefined) logOpening(log, model, before.openedAt !== undefined);
      });
    },

    recordSuccessFor(model: ResolvedModel): void {
      guarded(model, "success record threw — state unchanged", () => {
        if (states.has(nameOf(model))) states.set(nameOf(model), UNTROUBLED);
      });
    },
  };
}

function logOpening(log: Logger, { keyId, modelId }: ModelRef, wasOpen: boolean): void {
  const fields = { keyId, modelId, cooldownMs: BREAKER_COOLDOWN_MS };
  if (wasOpen) log.warn(fields, "circuit breaker half-open probe failed — REOPENED for another cooldown");
  else
    log.warn(
      { ...fields, windowMs: BREAKER_WINDOW_MS, threshold: BREAKER_THRESHOLD },
      "circuit breaker OPEN — rolling-window eligible failures reached threshold",
    );
}
