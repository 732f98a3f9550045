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
  const slots = enabledSlots(keys);
  const preferred = slots.find(({ ref }) => ref.keyId === preferredRef?.keyId && ref.modelId === preferredRef.modelId);
  return preferred ?? slots.find(isForPictures);
}

/** What the author can choose from, with the model that is chosen now. */
export function imageChoices(keys: readonly Key[], chosen: ImageSlot): ImageSlot[] {
  return enabledSlots(keys).filter((slot) => isForPictures(slot) || slot.entry === chosen.entry);
}

function enabledSlots(keys: readonly Key[]): ImageSlot[] {
  return keys.flatMap((key) =>
    key.models
      .filter((entry) => entry.enabled)
      .map((entry) => ({ ref: { keyId: key.id, modelId: entry.id }, key, entry })),
  );
}

const isForPictures = ({ entry }: ImageSlot): boolean => entry.capability === "image";
