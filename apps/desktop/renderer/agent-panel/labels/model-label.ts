import type { ModelRef, RedactedModelConfig } from "@tessary/shared-contracts";

/** A model as the author named it. One whose key is gone goes by its ids. */
export function modelDisplayName(config: RedactedModelConfig | undefined, ref: ModelRef | undefined): string {
  if (!ref) return "";
  const key = config?.keys.find(({ id }) => id === ref.keyId);
  if (!key) return `${ref.keyId} / ${ref.modelId}`;
  return key.models.find(({ id }) => id === ref.modelId)?.alias || `${key.name} / ${ref.modelId}`;
}

const FALLBACK_KIND_KEYS: ReadonlyMap<string, string> = new Map([
  ["auth", "agent.fallbackKindAuth"],
  ["quota", "agent.fallbackKindQuota"],
  ["timeout", "agent.fallbackKindTimeout"],
  ["server", "agent.fallbackKindServer"],
  ["network", "agent.fallbackKindNetwork"],
  ["config", "agent.fallbackKindConfig"],
  ["circuit-open", "agent.fallbackKindCircuitOpen"],
  ["budget", "agent.fallbackKindBudget"],
]);

/** What kind of failure made another model take over: it stands before the reason's first colon. */
export const fallbackKind = (reason: string): string => reason.split(":", 1)[0]?.trim() ?? "";

/** Empty for a kind without a text. */
export const fallbackKindLabelKey = (reason: string): string => FALLBACK_KIND_KEYS.get(fallbackKind(reason)) ?? "";
