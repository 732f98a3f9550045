import { getValueByPointer, type JsonValue, type ReducedState, type WorldPatch } from "@tessary/shared-contracts";

export interface SnapshotEntry {
  pointer: string;
  value: JsonValue;
}

/** What a subject's state holds at every place that its history ever changed, in the order of the first changes. */
export function buildSnapshotEntries(
  patches: readonly WorldPatch[],
  asOfT: number | null,
  state: ReducedState,
): SnapshotEntry[] {
  const pointers = new Set<string>();
  for (const { path, storyTime } of patches) if (asOfT === null || storyTime <= asOfT) pointers.add(path);
  return [...pointers].flatMap((pointer) => {
    const value = getValueAtPointer(state, pointer);
    return value === undefined ? [] : { pointer, value };
  });
}

/** Unlike elsewhere, the empty pointer does not mean the whole state here: it names no entry. */
export const getValueAtPointer = (state: ReducedState, pointer: string): JsonValue | undefined =>
  pointer === "" ? undefined : getValueByPointer(state, pointer);
