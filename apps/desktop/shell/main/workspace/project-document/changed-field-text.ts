import { changedRange } from "@tessary/shared-contracts";
import { encodeEntry } from "./yaml-text";

/** A list in the former text of its field. */
interface WrittenList {
  items: readonly unknown[];
  /** Where each item begins, with the line break before it. */
  beginnings: readonly number[];
}

/**
 * The text of a document's field, put together from its former text where list items are the same objects as in the former
 * value: a changed scene need not have 15,000 others written out again. Nothing where the former text does not show
 * plainly which item stands where.
 */
export function writeChangedField(
  field: string,
  value: object,
  former: { value: object; text: Uint8Array },
): Uint8Array | undefined {
  const written = findLists(former.value, former.text);
  if (!written || Array.isArray(value) !== Array.isArray(former.value)) return undefined;
  const chunks: Uint8Array[] = [];

  const writeList = (name: string, list: readonly unknown[], outerBreak: string) => {
    const emptyList = encodeEntry({ [name]: [] }, outerBreak);
    chunks.push(emptyList.subarray(0, -" []".length));
    const { items, beginnings } = written.get(name) ?? { items: [], beginnings: [] };
    const { from, formerEnd, end } = changedRange(items, list);
    const moved = new Map(items.slice(from, formerEnd).map((item, place) => [item, from + place]));
    let copied: { from: number; to: number } | undefined;
    const endCopy = () => {
      if (copied) chunks.push(former.text.subarray(copied.from, copied.to));
      copied = undefined;
    };
    for (const [at, item] of list.entries()) {
      const place = at < from ? at : at >= end ? at - end + formerEnd : moved.get(item);
      // What follows the last item is no item, so its end is not known.
      const [begin, to] = place === undefined ? [] : beginnings.slice(place, place + 2);
      if (copied && to !== undefined && copied.to === begin) copied.to = to;
      else {
        endCopy();
        if (begin !== undefined && to !== undefined) copied = { from: begin, to };
        else chunks.push(encodeEntry([item], `${outerBreak}  `));
      }
    }
    endCopy();
  };

  if (Array.isArray(value)) {
    if (value.length === 0) return undefined;
    writeList("", value, "\n");
    chunks[0] = Buffer.from(`\n${field}:`);
  } else {
    chunks.push(Buffer.from(`\n${field}:`));
    for (const [name, part] of Object.entries(value)) {
      if (Array.isArray(part) && part.length > 0) writeList(name, part, "\n  ");
      else if (part !== undefined) chunks.push(encodeEntry({ [name]: part }, "\n  "));
    }
  }
  // The first line break belongs before the field, which begins its own line.
  return Buffer.concat([...chunks, Buffer.from("\n")]).subarray(1);
}

/** By name; that of a field which is a list is empty. */
function findLists(value: object, text: Uint8Array): Map<string, WrittenList> | undefined {
  const isList = Array.isArray(value);
  const lists = Object.entries(isList ? { "": value } : value).filter(([, part]) => Array.isArray(part));
  const beginnings = findAll(isList ? "\n  - " : "\n    - ", text);
  const written = new Map<string, WrittenList>();
  let count = 0;
  for (const [name, items] of lists) {
    written.set(name, { items, beginnings: beginnings.slice(count, count + items.length) });
    count += items.length;
  }
  // A longer text may have lines that look like items.
  return count > 0 && count === beginnings.length ? written : undefined;
}

function findAll(part: string, text: Uint8Array): number[] {
  const bytes = Buffer.from(text.buffer, text.byteOffset, text.byteLength);
  const places: number[] = [];
  for (let at = bytes.indexOf(part); at !== -1; at = bytes.indexOf(part, at + 1)) places.push(at);
  return places;
}
