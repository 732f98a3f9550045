import { batchesOf, isRecord } from "@tessary/shared-contracts";

/** A value at its place in a larger record, or the next items of the list there. */
export type Portion = { place: string[] } & ({ value: unknown } | { items: unknown[] });

/** Few enough to be taken over in a moment. */
const ITEMS_AT_ONCE = 100;
/** Down to here records are taken apart: a document, its fields, and their lists. */
const DEEPEST_LEVEL = 3;

/** Cuts a large record, so that whoever gets it from another thread can do other things in between. */
export function* cutIntoPortions(value: unknown, place: string[]): Generator<Portion> {
  if (Array.isArray(value)) {
    yield { place, value: [] };
    for (const items of batchesOf(value, ITEMS_AT_ONCE)) yield { place, items };
  } else if (isRecord(value) && place.length <= DEEPEST_LEVEL) {
    yield { place, value: {} };
    for (const [key, part] of Object.entries(value)) yield* cutIntoPortions(part, [...place, key]);
  } else {
    yield { place, value };
  }
}

/** Puts the next portion into the record that they add up to. They have to come in their order. */
export function addPortion(whole: Record<string, unknown>, portion: Portion): void {
  const { place } = portion;
  // What holds a part was sent before it.
  const holder = place.slice(0, -1).reduce((outer, key) => outer[key] as Record<string, unknown>, whole);
  const name = place.at(-1) ?? "";
  if ("items" in portion) (holder[name] as unknown[]).push(...portion.items);
  else holder[name] = portion.value;
}
