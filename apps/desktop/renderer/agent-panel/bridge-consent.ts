import type { ModelConfig, ModelRef } from "@tessary/shared-contracts";

/** What the command-line agent needs from the author before its tools may be used. */
export interface BridgeConsentAsk {
  state: "missing-consent" | "conflict" | "declined";
  /** The agent's own permission rules that stand in the way. */
  conflicts: string[];
}

export const AGY_BRIDGE_CONSENT_ERROR_PREFIX = "agy_bridge_consent|";

export function parseAgyBridgeConsentError(message: string): BridgeConsentAsk | undefined {
  if (!message.startsWith(AGY_BRIDGE_CONSENT_ERROR_PREFIX)) return undefined;
  const [first = "", ...others] = message.slice(AGY_BRIDGE_CONSENT_ERROR_PREFIX.length).split("|");
  const state = /^state=(missing-consent|conflict|declined)$/.exec(first)?.[1] as BridgeConsentAsk["state"] | undefined;
  if (!state) return undefined;
  const rules = others.find((part) => part.startsWith("rules="))?.slice("rules=".length) ?? "";
  return { state, conflicts: rules.split(";").filter(Boolean).map(decoded) };
}

function decoded(rule: string): string {
  try {
    return decodeURIComponent(rule);
  } catch {
    return rule;
  }
}

/** Whether the conversation runs on the command-line agent, whose tool calls pass over the bridge. */
export function deriveBridgeLaneActive(
  consentState: string | null | undefined,
  activeModel: ModelRef | null | undefined,
  dialogueSlot: Partial<ModelRef> | null | undefined,
  modelConfig: Pick<ModelConfig, "keys"> | null | undefined,
): boolean {
  if (consentState !== "ok") return false;
  const slotKeyId = dialogueSlot?.modelId ? dialogueSlot.keyId : undefined;
  const keyId = activeModel ? activeModel.keyId : slotKeyId;
  if (!keyId || keyId === "default") return false;
  return modelConfig?.keys.find(({ id }) => id === keyId)?.protocol === "antigravity-cli";
}
