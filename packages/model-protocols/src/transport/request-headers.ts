import type { ModelProtocol } from "@tessary/shared-contracts";
import { ProtocolSchemaError } from "../failures/protocol-errors";

export const ANTHROPIC_VERSION = "2023-06-01";

/** Names in lower case, so that one header cannot stand there twice. */
export type RequestHeaders = Record<string, string>;

interface KeyIdentity {
  apiKey: string;
  customHeaders?: Record<string, string>;
}

/** The credential in the protocol's own way, then the author's headers, which may replace it. */
export function keyHeaders(protocol: ModelProtocol, { apiKey, customHeaders }: KeyIdentity): RequestHeaders {
  const credential: RequestHeaders =
    protocol === "anthropic-compatible"
      ? { "x-api-key": apiKey, "anthropic-version": ANTHROPIC_VERSION }
      : { authorization: `Bearer ${apiKey}` };
  return mergeHeaders(credential, customHeaders);
}

/** A later header replaces an earlier one of the same name, whatever the letter case. */
export function mergeHeaders(...layers: (Record<string, string> | undefined)[]): RequestHeaders {
  const merged: RequestHeaders = {};
  for (const layer of layers) {
    for (const [name, value] of Object.entries(layer ?? {})) merged[name.toLowerCase()] = value.trim();
  }
  return merged;
}

/** The HTTP client would refuse such a value too, but would quote it, credential and all, in its message. */
export function rejectUnsendableHeaders(headers: RequestHeaders): void {
  for (const [name, value] of Object.entries(headers)) {
    if (/[^\t\x20-\x7e\x80-\xff]/.test(value)) {
      throw new ProtocolSchemaError(`The value of header '${name}' holds characters that HTTP headers cannot carry`);
    }
  }
}

/** The same for an address with a user name or password, which the HTTP client quotes whole. */
export function rejectPasswordInAddress(address: string): void {
  if (/^https?:\/\/[^/?#]*@/i.test(address)) {
    throw new ProtocolSchemaError("The address of a key cannot hold a password; send it as a custom header instead");
  }
}

/** Endpoints on the author's own machine take any word for a key. Cutting "1" out of a message would ruin it. */
const SHORTEST_SECRET = 8;

/** Some providers quote a refused credential in their answer, which goes into messages, logs and the ledger. */
export function withoutCredentials(text: string, headers: RequestHeaders): string {
  let cleaned = text;
  for (const [name, value] of Object.entries(headers)) {
    const secret = value.replace(/^\w+ /, "");
    if (secret.length >= SHORTEST_SECRET && /auth|key|token|secret|password|cookie/.test(name)) {
      cleaned = cleaned.replaceAll(secret, "***");
    }
  }
  return cleaned;
}
