import { isDeepStrictEqual } from "node:util";
import { isFilledText, isRecord } from "@tessary/shared-contracts";

/**
 * Lays what a model has sent over what is stored. Models send only what is new to them, so nothing that is left out, empty
 * or missing from a list takes anything away.
 */
export function mergeKept(stored: unknown, given: unknown): unknown {
  if (given === undefined || given === null || given === "") return stored ?? given;
  if (Array.isArray(stored) && Array.isArray(given)) return mergeLists(stored, given);
  if (!isRecord(stored) || !isRecord(given)) return given;
  const changes = Object.entries(given).map(([key, value]) => {
    const former = Object.hasOwn(stored, key) ? stored[key] : undefined;
    return [key, mergeKept(former, value)];
  });
  return { ...stored, ...Object.fromEntries(changes) };
}

/** What tells the items of a list apart: a list holds one for each. */
const IDENTITY_KEYS = ["id", "refId", "characterId"];

function mergeLists(stored: readonly unknown[], given: readonly unknown[]): unknown[] {
  const merged = [...stored];
  const places = new Map<string, number>();
  const note = (identity: string | undefined, place: number) => {
    if (identity !== undefined && !places.has(identity)) places.set(identity, place);
  };
  for (const [place, item] of stored.entries()) note(identityOf(item), place);

  for (const item of given) {
    const identity = identityOf(item);
    const place = places.get(identity ?? "");
    if (place !== undefined) {
      merged[place] = mergeKept(merged[place], item);
    } else if (identity !== undefined || !merged.some((kept) => isHeldBy(kept, item))) {
      note(identity, merged.length);
      merged.push(item);
    }
  }
  return merged;
}

function identityOf(item: unknown): string | undefined {
  if (!isRecord(item)) return undefined;
  const key = IDENTITY_KEYS.find((name) => isFilledText(item[name]));
  return key && `${key} ${item[key]}`;
}

/** Stored items also have the members that a model leaves out. */
function isHeldBy(kept: unknown, item: unknown): boolean {
  return isDeepStrictEqual(mergeKept(kept, item), kept);
}
