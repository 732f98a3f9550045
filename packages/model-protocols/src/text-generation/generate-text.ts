import type { ResolvedModel, TextGenerationRequest, TextGenerationResponse } from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { runCliWithAttemptLedger } from "../command-line-agent";
import { type DeltaCallback, invokeOnDelta } from "../delta-callback";
import { nameFailedModel } from "../failures/name-failed-model";
import { type CallMeter, withLedgerCallContext, withUsageMetering } from "../metering/meter-calls";
import { generateTextStreamInner } from "./generate-streamed";
import { generateTextInternal } from "./generate-whole";

/** Answers a request in one piece. Every call is held against the budget and leaves its row in the ledger. */
export function generateText(
  model: ResolvedModel,
  request: TextGenerationRequest,
  callContext: CallContext = {},
): Promise<TextGenerationResponse> {
  const context = withLedgerCallContext(callContext, request);
  const work = () =>
    model.protocol === "antigravity-cli"
      ? runCliWithAttemptLedger(model, request, context)
      : generateTextInternal(model, request, context);
  return nameFailedModel(model, context, withUsageMetering(model, request, context, false, work));
}

/**
 * The same, while every piece of the answer goes to `onDelta` as it arrives. No piece comes where the answer had to be
 * fetched whole after all.
 */
export function generateTextStream(
  model: ResolvedModel,
  request: TextGenerationRequest,
  callContext: CallContext,
  onDelta: DeltaCallback,
): Promise<TextGenerationResponse> {
  const context = withLedgerCallContext(callContext, request);
  const work = ({ markFirstDelta, addUnfinished }: CallMeter) => {
    const deliver: DeltaCallback = (delta) => {
      markFirstDelta();
      invokeOnDelta(onDelta, delta);
    };
    return model.protocol === "antigravity-cli"
      ? runCliWithAttemptLedger(model, request, context, deliver)
      : generateTextStreamInner(model, request, { ...context, addUnfinished }, deliver);
  };
  return nameFailedModel(model, context, withUsageMetering(model, request, context, true, work));
}
