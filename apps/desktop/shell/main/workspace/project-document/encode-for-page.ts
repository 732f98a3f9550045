import { type EncodedItems, type EncodedReply, encodeReply } from "@tessary/desktop-host";
import { batchesOf, isRecord } from "@tessary/shared-contracts";

/** A document as a page gets it. */
export type EncodedDocument = Pick<EncodedReply, "parts" | "ahead">;

/** The page takes them in within a few milliseconds. */
const ITEMS_AT_ONCE = 500;
/** A document has its long lists in its fields, or is one itself there. */
const DEEPEST_LEVEL = 2;

/** Long lists travel ahead, piece by piece, so that the page can answer its author in between. */
export function encodeForPage(document: object): EncodedDocument {
  const ahead: EncodedItems[] = [];
  const withoutLongLists = (value: unknown, place: readonly string[]): unknown => {
    if (Array.isArray(value) && value.length > ITEMS_AT_ONCE) {
      for (const items of batchesOf(value, ITEMS_AT_ONCE)) ahead.push({ place, items: encodeReply(items) });
      return [];
    }
    if (!isRecord(value) || place.length === DEEPEST_LEVEL) return value;
    return Object.fromEntries(
      Object.entries(value).map(([name, part]) => [name, withoutLongLists(part, [...place, name])]),
    );
  };
  return { parts: encodeReply(withoutLongLists(document, [])), ahead };
}
