import { errorMessage, errorWithCauses, isAbortError } from "@tessary/shared-contracts";
import { isDeltaCallbackError } from "../delta-callback";
import { findTimeoutError } from "./error-causes";
import {
  BudgetExceededError,
  CircuitOpenError,
  ProtocolCapabilityError,
  ProtocolContextOverflowError,
  ProtocolHttpError,
  ProtocolNotImplementedError,
  ProtocolSchemaError,
  StreamInterruptedError,
} from "./protocol-errors";

export const FAILURE_REASON_CHAR_CAP = 300;

export type FailureKind =
  | "program"
  | "overflow"
  | "interrupted"
  | "abort"
  | "schema"
  | "circuit-open"
  | "budget"
  | "timeout"
  | "auth"
  | "quota"
  | "server"
  | "network"
  | "other";

/** Failures of the provider or of the way to it: another model may do better. */
const ELIGIBLE_KINDS: ReadonlySet<FailureKind> = new Set(["timeout", "auth", "quota", "server", "network"]);

export interface FailureClassification {
  kind: FailureKind;
  /** Moves a fallback chain to its next model and counts against this one. */
  eligible: boolean;
  reason: string;
}

export function classifyGenerationFailure(thrown: unknown): FailureClassification {
  const kind = kindOf(thrown);
  return { kind, eligible: ELIGIBLE_KINDS.has(kind), reason: failureReason(kind, thrown) };
}

/** Reasons stand beside the key and the model that they are about. */
const NAME_OF_MODEL = /^\[[^\]]+\/[^\]]+\] /;

export function failureReason(kind: FailureKind, thrown: unknown): string {
  const message = errorMessage(thrown).replace(NAME_OF_MODEL, "");
  const detail = thrown instanceof ProtocolHttpError ? `HTTP ${thrown.status}: ${message}` : message;
  const cut = detail.length - FAILURE_REASON_CHAR_CAP;
  return `${kind}: ${cut > 0 ? `${detail.slice(0, FAILURE_REASON_CHAR_CAP)}…(+${cut} chars)` : detail}`;
}

/** Overflows and broken streams are HTTP errors too: they come first, lest their status decide. */
function kindOf(thrown: unknown): FailureKind {
  if (isDeltaCallbackError(thrown)) return "program";
  if (isContextOverflowError(thrown)) return "overflow";
  if (thrown instanceof StreamInterruptedError) return "interrupted";
  if (isAbortError(thrown)) return "abort";
  if (
    thrown instanceof ProtocolSchemaError ||
    thrown instanceof ProtocolCapabilityError ||
    thrown instanceof ProtocolNotImplementedError
  ) {
    return "schema";
  }
  if (thrown instanceof CircuitOpenError) return "circuit-open";
  if (thrown instanceof BudgetExceededError) return "budget";
  if (findTimeoutError(thrown)) return "timeout";
  if (thrown instanceof ProtocolHttpError) return kindOfStatus(thrown.status);
  return isNetworkFamilyError(thrown) ? "network" : "other";
}

export function kindOfStatus(status: number): FailureKind {
  if (status === 401 || status === 403) return "auth";
  if (status === 429 || status === 402) return "quota";
  if (status === 408) return "timeout";
  return status >= 500 ? "server" : "other";
}

const OVERFLOW_SIGNATURES = ["context length", "context window", "prompt is too long", "input is too long"];

/** Providers report an overflow in words and error codes of their own. */
export function isContextOverflowError(thrown: unknown): boolean {
  if (thrown instanceof ProtocolContextOverflowError) return true;
  if (!(thrown instanceof ProtocolHttpError)) return false;
  const text = `${thrown.message}\n${thrown.bodyExcerpt ?? ""}`.toLowerCase().replace(/[_-]/g, " ");
  return OVERFLOW_SIGNATURES.some((signature) => text.includes(signature));
}

/** Gives an overflow its own class before it leaves the protocol layer; anything else comes back unchanged. */
export function markContextOverflowError(thrown: unknown): unknown {
  if (!(thrown instanceof ProtocolHttpError) || thrown instanceof ProtocolContextOverflowError) return thrown;
  if (!isContextOverflowError(thrown)) return thrown;
  return new ProtocolContextOverflowError(thrown.message, thrown.status, thrown.bodyExcerpt);
}

const NETWORK_ERROR_SIGNATURES = /fetch failed|ECONNREFUSED|ETIMEDOUT|ECONNRESET|EPROTO|EAI_AGAIN|connect timeout/i;

export function isNetworkFamilyError(thrown: unknown): boolean {
  for (const error of errorWithCauses(thrown)) {
    if (error.name === "ConnectTimeoutError" || NETWORK_ERROR_SIGNATURES.test(error.message)) return true;
  }
  return false;
}
