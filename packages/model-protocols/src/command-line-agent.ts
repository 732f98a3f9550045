import type {
  GenerationUsage,
  ResolvedModel,
  TextGenerationRequest,
  TextGenerationResponse,
} from "@tessary/shared-contracts";
import type { CallContext } from "./call-context";
import type { DeltaCallback } from "./delta-callback";
import { ProtocolNotImplementedError } from "./failures/protocol-errors";
import { textCallIdentity } from "./metering/meter-calls";
import { dispatchGenerationCallRecord, truncateForLedger, usageToLedgerTokenFields } from "./metering/usage-sink";

/** A turn of the command-line agent that used tokens but was not the outcome of its call. */
export interface CliAttempt {
  success: boolean;
  errorKind?: string;
  errorMessage?: string;
  usage?: GenerationUsage;
  latencyMs: number;
}

export interface CliCallContext extends CallContext {
  onMeteringAttempt: (attempt: CliAttempt) => void;
}

/** Runs one text generation on the command-line agent; with a callback, it sends the answer in pieces as well. */
export type CliTextDriver = (
  model: ResolvedModel,
  request: TextGenerationRequest,
  context: CliCallContext,
  onDelta?: DeltaCallback,
) => Promise<TextGenerationResponse>;

let textDriver: CliTextDriver | undefined;

/** The driver lives in the main process, which installs it at start-up. */
export function setCliTextDriver(driver: CliTextDriver): void {
  textDriver = driver;
}

/** Runs the call and leaves a ledger row for every earlier turn, ahead of the call's own row. */
export async function runCliWithAttemptLedger(
  model: ResolvedModel,
  request: TextGenerationRequest,
  context: CallContext,
  onDelta?: DeltaCallback,
): Promise<TextGenerationResponse> {
  if (!textDriver) {
    throw new ProtocolNotImplementedError("The command-line agent is not available, so this key cannot generate text");
  }
  const attempts: CliAttempt[] = [];
  try {
    const onMeteringAttempt = (attempt: CliAttempt) => attempts.push(attempt);
    return await textDriver(model, request, { ...context, onMeteringAttempt }, onDelta);
  } finally {
    for (const { success, errorKind, errorMessage, usage, latencyMs } of attempts) {
      dispatchGenerationCallRecord({
        ...textCallIdentity(model, request, context, onDelta !== undefined),
        success,
        errorKind,
        errorMessage: errorMessage && truncateForLedger(errorMessage),
        ...usageToLedgerTokenFields(usage),
        latencyMs,
      });
    }
  }
}
