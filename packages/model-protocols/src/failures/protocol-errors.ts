import type { FallbackTraceEntry } from "@tessary/shared-contracts";

/** How much of a reply's body an error keeps. */
export const BODY_EXCERPT_CHARS = 500;

/** A provider refused the call, or answered without what the answer must carry. */
export class ProtocolHttpError extends Error {
  override readonly name: string = "ProtocolHttpError";

  constructor(
    message: string,
    readonly status: number,
    /** The beginning of the reply's body. */
    readonly bodyExcerpt?: string,
    /** How long the provider asks to be left alone. */
    readonly retryAfterMs?: number,
  ) {
    super(message);
  }
}

/** The prompt does not fit into the model's context window. The agent compacts its history on this name or code. */
export class ProtocolContextOverflowError extends ProtocolHttpError {
  override readonly name = "ProtocolContextOverflowError";
  readonly code = "CONTEXT_OVERFLOW";
}

interface BrokenStream {
  message: string;
  status?: number;
  bodyExcerpt?: string;
  accumulatedText: string;
  accumulatedReasoning?: string;
}

/** A stream broke after content had arrived, or ended without its closing event. */
export class StreamInterruptedError extends ProtocolHttpError {
  override readonly name = "StreamInterruptedError";
  readonly accumulatedText: string;
  readonly accumulatedReasoning?: string;

  constructor({ message, status = 502, bodyExcerpt, accumulatedText, accumulatedReasoning }: BrokenStream) {
    super(message, status, bodyExcerpt);
    this.accumulatedText = accumulatedText;
    this.accumulatedReasoning = accumulatedReasoning;
  }
}

/** One of the call's own time limits ran out. */
export class ProtocolTimeoutError extends Error {
  override readonly name = "ProtocolTimeoutError";
}

/** The request cannot be sent as it stands, or the provider does not know the model. */
export class ProtocolSchemaError extends Error {
  override readonly name = "ProtocolSchemaError";

  constructor(
    message: string,
    readonly issues?: readonly unknown[],
  ) {
    super(message);
  }
}

/** The model lacks a capability that the call needs. */
export class ProtocolCapabilityError extends Error {
  override readonly name = "ProtocolCapabilityError";
}

/** The protocol does not offer the operation. */
export class ProtocolNotImplementedError extends Error {
  override readonly name = "ProtocolNotImplementedError";
}

/** The model failed too often lately and is left alone for a while. */
export class CircuitOpenError extends Error {
  override readonly name = "CircuitOpenError";

  constructor(
    readonly keyId: string,
    readonly modelId: string,
    readonly cooldownLeftMs: number,
  ) {
    const seconds = Math.ceil(cooldownLeftMs / 1000);
    super(`[${keyId}/${modelId}] circuit open, cooldown ${seconds}s left — retry later or check the provider`);
  }
}

/** Every model of a fallback chain failed or was passed over. */
export class FallbackChainExhaustedError extends Error {
  override readonly name = "FallbackChainExhaustedError";

  constructor(
    readonly attempts: readonly FallbackTraceEntry[],
    /** Until the first model may be asked again that was left alone; missing where none was. */
    readonly cooldownLeftMs?: number,
  ) {
    const trace = attempts.map(({ keyId, modelId, reason }) => `[${keyId}/${modelId}] ${reason}`).join("; ");
    super(`Fallback chain exhausted: ${trace || "no attempt records"}`);
  }
}

/** How long the model is still left alone that the call was meant for. Undefined where the call failed for another reason. */
export function cooldownLeftOf(error: unknown): number | undefined {
  const isLeftAlone = error instanceof CircuitOpenError || error instanceof FallbackChainExhaustedError;
  return isLeftAlone ? error.cooldownLeftMs : undefined;
}

/** The month's budget is used up; the call was not sent. */
export class BudgetExceededError extends Error {
  override readonly name = "BudgetExceededError";

  constructor(
    readonly spentCny: number,
    readonly hardCapCny: number,
  ) {
    super(
      `Monthly LLM budget exceeded: spent ${spentCny.toFixed(2)} / hard cap ${hardCapCny.toFixed(2)} — ` +
        "raise or clear the cap in Settings → Usage → Monthly budget, or wait for the next month.",
    );
  }
}
