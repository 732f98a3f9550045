import type { ResolvedModel } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { classifyGenerationFailure, type FailureKind } from "./classify-failure";

/** No fault of the model: the author stopped the call, the budget is used up, or our own code failed. */
const UNRELATED_KINDS: ReadonlySet<FailureKind> = new Set(["abort", "budget", "program"]);

/** Puts key and model before the message of a failed call: authors have several keys, and look for the broken one. */
export async function nameFailedModel<Result>(
  { keyId, modelId }: ResolvedModel,
  { signal }: CallContext,
  call: Promise<Result>,
): Promise<Result> {
  try {
    return await call;
  } catch (error) {
    const isUnrelated = signal?.aborted || UNRELATED_KINDS.has(classifyGenerationFailure(error).kind);
    // Not by assignment: the message of a DOMException, such as a time limit's, is read-only.
    if (error instanceof Error && !isUnrelated) {
      Object.defineProperty(error, "message", {
        value: `[${keyId}/${modelId}] ${errorMessage(error)}`,
        configurable: true,
      });
    }
    throw error;
  }
}
