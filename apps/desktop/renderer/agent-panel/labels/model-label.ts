import type { ModelRef, RedactedModelConfig } from "@tessary/shared-contracts";

/** A model as the author named it. One whose key is gone goes by its ids. */
export function modelDisplayName(config: RedactedModelConfig | undefined, ref: ModelRef | undefined): string {
  if (!ref) return "";
  const key = config?.keys.find(({ id }) => id === ref.keyId);
  if (!key) return `${ref.keyId} / ${ref.modelId}`;
  return key.models.find(({ id }) => id === ref.modelId)?.alias || `${key.name} / ${ref.modelId}`;
}
