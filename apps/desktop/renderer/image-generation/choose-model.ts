import type { ModelRef, RedactedModelConfig } from "@tessary/shared-contracts";

type Key = RedactedModelConfig["keys"][number];

/** The model that paints. */
export interface ImageSlot {
  ref: ModelRef;
  key: Key;
  entry: Key["models"][number];
}

/** The model that the author prefers, whatever it is said to do; otherwise the first one for pictures. */
export function resolveImageSlot(
  keys: readonly Key[],
  preferredRef: ModelRef | null | undefined,
): ImageSlot | undefined {
  const slots = keys.flatMap((key) =>
    key.models
      .filter((entry) => entry.enabled)
      .map((entry) => ({ ref: { keyId: key.id, modelId: entry.id }, key, entry })),
  );
  const preferred = slots.find(({ ref }) => ref.keyId === preferredRef?.keyId && ref.modelId === preferredRef.modelId);
  return preferred ?? slots.find(({ entry }) => entry.capability === "image");
}
