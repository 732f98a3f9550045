import { isRecord, recordOf, textsIn } from "@tessary/shared-contracts";

/** A card as it is stored: it may hold more than its type defines, and is passed on whole. */
export type CardRecord = Record<string, unknown>;

/** What an edit leaves of the card; undefined when it changes nothing. */
export type EditedCard = CardRecord | undefined;

/** `path` is dotted, as in "basics.age". */
export function getPathValue(card: CardRecord, path: string): unknown {
  let value: unknown = card;
  for (const segment of path.split(".")) {
    if (typeof value !== "object" || value === null) return undefined;
    value = (value as CardRecord)[segment];
  }
  return value;
}

/** Without a value the key goes; the record around it stays. */
export const setPathValue = (card: CardRecord, path: string, value: unknown): CardRecord =>
  setAt(card, path.split("."), value);

function setAt(current: unknown, [segment = "", ...rest]: readonly string[], value: unknown): CardRecord {
  const copy = { ...recordOf(current) };
  if (rest.length > 0) copy[segment] = setAt(copy[segment], rest, value);
  else if (value === undefined) delete copy[segment];
  else copy[segment] = value;
  return copy;
}

export function commitTextField(card: CardRecord, path: string, raw: string): EditedCard {
  const text = raw.trim();
  const stored = getPathValue(card, path);
  if (text === "") return stored === undefined ? undefined : setPathValue(card, path, undefined);
  return text === stored ? undefined : setPathValue(card, path, text);
}

export function commitNumberField(card: CardRecord, path: string, value: number | undefined): EditedCard {
  const stored = getPathValue(card, path);
  const storedNumber = typeof stored === "number" ? stored : undefined;
  return value === storedNumber ? undefined : setPathValue(card, path, value);
}

export function addChipValue(card: CardRecord, path: string, raw: string): EditedCard {
  const item = raw.trim();
  const items = textsIn(getPathValue(card, path));
  return item === "" || items.includes(item) ? undefined : setPathValue(card, path, [...items, item]);
}

export function removeChipValue(card: CardRecord, path: string, item: string): EditedCard {
  const items = textsIn(getPathValue(card, path));
  return items.includes(item)
    ? setPathValue(
        card,
        path,
        items.filter((each) => each !== item),
      )
    : undefined;
}

export const setCardDetails = (card: CardRecord, details: CardRecord | undefined): CardRecord =>
  setPathValue(card, "details", isRecord(details) && Object.keys(details).length > 0 ? details : undefined);

/** A missing bound does not apply. */
export const clampNumber = (value: number, min = -Infinity, max = Infinity): number =>
  Math.min(max, Math.max(min, value));
