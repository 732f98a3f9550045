/*
 * Wraps a model call so that the budget is asked first and the outcome goes to the ledger with
 * tokens and timings. The two wrappers differ in how they describe the call; both then hand their
 * work to one shared routine, which passes the result or the error on. Text calls should get their
 * call id and session from the context step beforehand, while the other calls get theirs in the
 * wrapper.
 */
import { randomUUID } from "node:crypto";
import {
  errorMessage,
  type GenerationUsage,
  generationUsageSchema,
  type ResolvedModel,
  type TextGenerationRequest,
  type TextGenerationResponse,
} from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { classifyGenerationFailure } from "../failures/classify-failure";
import { nameFailedModel } from "../failures/name-failed-model";
import { type CallIdentity, enforceBudgetGateOrThrow } from "./budget-gate";
import { addUsage } from "./unfinished-usage";
import { dispatchGenerationCallRecord, truncateForLedger, usageToLedgerTokenFields } from "./usage-sink";

/** Gives a text call the id that its ledger rows share, and the session it serves. */
export function withLedgerCallContext(context: CallContext, request: TextGenerationRequest): CallContext {
  // An id that is already there is kept, so going through here twice does not split a call's rows.
  // A blank session in the context falls back to the request's.
  return {
    ...context,
    callId: context.callId ?? randomUUID(),
    sessionId: normalizeLedgerSessionId(context.sessionId) ?? normalizeLedgerSessionId(request.sessionId),
  };
}

/** What a call tells while it is at work. */
export interface CallMeter {
  /** Counts once. */
  markFirstDelta(): void;
  /** Adds up what the call's attempts have used that came to no answer. */
  addUnfinished(usage: GenerationUsage): void;
}

/** Holds a text call against the budget and leaves its row in the ledger. */
export function withUsageMetering(
  model: ResolvedModel,
  request: TextGenerationRequest,
  context: CallContext,
  stream: boolean,
  work: (meter: CallMeter) => Promise<TextGenerationResponse>,
): Promise<TextGenerationResponse> {
  return meterCall(textCallIdentity(model, request, context, stream), work, (response) => response.usage);
}

/** The same for image, embedding and rerank calls. */
export function withEntryUsageMetering<Result>(
  model: ResolvedModel,
  context: CallContext,
  work: () => Promise<Result>,
  report: { imageCount?: number; usageOf?: (result: Result) => GenerationUsage | undefined } = {},
): Promise<Result> {
  const call: CallIdentity = {
    ts: Date.now(),
    protocol: model.protocol,
    keyId: model.keyId,
    modelId: model.modelId,
    taskType: context.taskType,
    lane: context.lane,
    stream: false,
    callId: context.callId ?? randomUUID(),
    sessionId: normalizeLedgerSessionId(context.sessionId),
    imageCount: report.imageCount,
  };
  // Naming wraps the metering, so the ledger row holds the plain message and only the caller sees
  // the prefix; key and model have columns of their own.
  return nameFailedModel(model, context, meterCall(call, work, report.usageOf));
}

/**
 * Takes call id and session from the context as they are, without generating or trimming, but the
 * task type from the request.
 */
export function textCallIdentity(
  model: ResolvedModel,
  request: TextGenerationRequest,
  context: CallContext,
  stream: boolean,
): CallIdentity {
  return {
    ts: Date.now(),
    protocol: model.protocol,
    keyId: model.keyId,
    modelId: model.modelId,
    taskType: request.taskType,
    lane: context.lane,
    sessionKey: request.sessionKey,
    stream,
    callId: context.callId,
    sessionId: context.sessionId,
  };
}

async function meterCall<Result>(
  call: CallIdentity,
  work: (meter: CallMeter) => Promise<Result>,
  usageOf?: (result: Result) => GenerationUsage | undefined,
): Promise<Result> {
  // Stays outside the try: a refusal writes its own row, and the catch below would add a second
  // one.
  enforceBudgetGateOrThrow(call);
  // A monotonic clock, so a change of the system time cannot distort the latency; `ts` is
  // wall-clock time.
  const start = performance.now();
  const sinceStart = () => Math.round(performance.now() - start);
  let firstDeltaMs: number | undefined;
  let unfinished: GenerationUsage | undefined;
  const meter: CallMeter = {
    markFirstDelta() {
      // Marks at 120 ms and 300 ms leave 120.
      firstDeltaMs ??= sinceStart();
    },
    addUnfinished(usage) {
      unfinished = addUsage(unfinished, usage);
    },
  };
  try {
    const result = await work(meter);
    // Tokens of attempts that came to nothing are added to the answer's: 100 unfinished and 10
    // final prompt tokens are recorded as 110.
    dispatchGenerationCallRecord({
      ...call,
      success: true,
      ...usageToLedgerTokenFields(addUsage(unfinished, usageOf?.(result))),
      latencyMs: sinceStart(),
      firstDeltaMs,
    });
    return result;
  } catch (error) {
    dispatchGenerationCallRecord({
      ...call,
      success: false,
      errorKind: classifyGenerationFailure(error).kind,
      errorMessage: truncateForLedger(errorMessage(error)),
      ...usageToLedgerTokenFields(addUsage(unfinished, readCliAttemptUsage(error))),
      latencyMs: sinceStart(),
      firstDeltaMs,
    });
    throw error;
  }
}

/** The command-line agent reports tokens even for some turns that fail; they travel on the error. */
export function readCliAttemptUsage(error: unknown): GenerationUsage | undefined {
  if (!(error instanceof Error) || !("cliAttemptUsage" in error)) return undefined;
  // Malformed usage yields undefined instead of throwing, which would replace the call's own error
  // in the catch that reads it.
  return generationUsageSchema.safeParse(error.cliAttemptUsage).data;
}

export function normalizeLedgerSessionId(sessionId: string | undefined): string | undefined {
  // `||` and not `??`, because a blank id trims to an empty string, which must count as absent.
  return sessionId?.trim() || undefined;
}
