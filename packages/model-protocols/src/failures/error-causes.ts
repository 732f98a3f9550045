import { errorWithCauses } from "@tessary/shared-contracts";
import { ProtocolTimeoutError } from "./protocol-errors";

export function findTimeoutError(thrown: unknown): ProtocolTimeoutError | undefined {
  for (const error of errorWithCauses(thrown)) if (error instanceof ProtocolTimeoutError) return error;
  return undefined;
}

/** The reason of an aborted call, as an error that is recognised as an abort wherever it goes. */
export function abortErrorFromContext({ signal }: { signal?: AbortSignal }): Error {
  const reason: unknown = signal?.reason;
  return reason instanceof Error ? reason : new DOMException("This operation was aborted", "AbortError");
}
