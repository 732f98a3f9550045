import type { ContextPolicy, ContextPolicyProvider } from "../contracts/production-functions";

let provider: ContextPolicyProvider | undefined;

export function setContextPolicyProvider(readPolicy: ContextPolicyProvider): void {
  provider = readPolicy;
}

/** Without an answer the defaults hold: a preference that cannot be read must not stop a conversation. */
export function readContextPolicy(): ContextPolicy | undefined {
  try {
    return provider?.();
  } catch {
    return undefined;
  }
}
