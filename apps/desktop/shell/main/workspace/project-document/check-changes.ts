import { changedRange, isRecord } from "@tessary/shared-contracts";
import type { z } from "zod";

/**
 * Checks a value that was made from `known`, which has passed the same schema: list items that are the same objects as
 * there are not checked again. For 15,000 scenes that would take a tenth of a second.
 */
export function checkChanges<Value>(
  schema: z.ZodType<Value>,
  value: unknown,
  known: unknown,
): z.ZodSafeParseResult<Value> {
  const checked = schema.safeParse(withoutKnownItems(value, known));
  // Only the whole value tells where in it the fault lies.
  if (!checked.success) return schema.safeParse(value);
  return { success: true, data: withKnownItems(checked.data, value, known) as Value };
}

function withoutKnownItems(value: unknown, known: unknown): unknown {
  if (Array.isArray(value)) {
    const isKnown = knownItems(value, known);
    return value.filter((item, place) => !isKnown(item, place));
  }
  if (!isRecord(value) || !isRecord(known)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, withoutKnownItems(part, known[name])]));
}

function withKnownItems(checked: unknown, value: unknown, known: unknown): unknown {
  if (Array.isArray(checked) && Array.isArray(value)) {
    const isKnown = knownItems(value, known);
    const fresh = checked.values();
    return value.map((item, place) => (isKnown(item, place) ? item : fresh.next().value));
  }
  if (!isRecord(checked) || !isRecord(value) || !isRecord(known)) return checked;
  return Object.fromEntries(
    Object.entries(checked).map(([name, part]) => [name, withKnownItems(part, value[name], known[name])]),
  );
}

/** Texts and numbers do not tell which list they come from, and are quickly checked. */
function knownItems(list: readonly unknown[], known: unknown): (item: unknown, place: number) => boolean {
  if (!Array.isArray(known)) return () => false;
  const { from, formerEnd, end } = changedRange(known, list);
  const moved = new Set<unknown>(known.slice(from, formerEnd));
  return (item, place) => isRecord(item) && (place < from || place >= end || moved.has(item));
}
