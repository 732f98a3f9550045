import { type FailureKind, isNetworkFamilyError, kindOfStatus } from "@tessary/model-protocols";
import { errorWithCauses, isAbortError, isRecord } from "@tessary/shared-contracts";

/** The kind under which the usage ledger keeps a failed turn of the command-line agent. */
export function classifyBridgeTurnError(error: unknown, isAborted: boolean): FailureKind {
  if (isAborted || isAbortError(error)) return "abort";
  if (isRecord(error) && typeof error.status === "number") return kindOfStatus(error.status);
  if (error instanceof Error && error.name === "ProtocolTimeoutError") return "timeout";
  return isBridgeNetworkFamilyError(error) ? "network" : "other";
}

/** A failed fetch throws a type error. */
export const isBridgeNetworkFamilyError = (error: unknown): boolean =>
  isNetworkFamilyError(error) || [...errorWithCauses(error)].some((cause) => cause instanceof TypeError);
