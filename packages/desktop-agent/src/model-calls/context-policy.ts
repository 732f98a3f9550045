import { errorMessage } from "@tessary/shared-contracts";
import type { ContextPolicy, ContextPolicyProvider } from "../contracts/production-functions";
import { logger } from "../runs/logger";

let provider: ContextPolicyProvider | undefined;

export function setContextPolicyProvider(readPolicy: ContextPolicyProvider): void {
  provider = readPolicy;
}

/** Without an answer the defaults hold: a preference that cannot be read must not stop a conversation. */
export function readContextPolicy(): ContextPolicy | undefined {
  try {
    return provider?.();
  } catch (error) {
    logger.warn({ err: errorMessage(error) }, "context policy unavailable, the default red line holds");
    return undefined;
  }
}
