import { changedRange } from "../record-rules/changed-range";
import { ledgerStamp } from "../record-rules/field-rules";
import { isFilledText, isRecord, listOf } from "../text/record";

/** A member of a record goes by its name, an item of a list by its id. */
export type PathStep = string | { id: string };

/**
 * One change inside a stored value. An item that only moved has no `value`, a place that was removed has neither `value`
 * nor `behind`. Lists whose items have no ids change as a whole.
 */
export interface ValueEdit {
  path: readonly PathStep[];
  /** What stands there now. */
  value?: unknown;
  /** The id of the item that a new or moved one follows. Null: it comes first. Empty, or that of a lost one: last. */
  behind?: string | null;
  /** What its writer knew to stand there, for edits that may be made much later. Null: nothing. */
  former?: unknown;
}

/** What somebody else wrote stays, and the change from `before` to `after` is made in it, as far as it fits. */
export function carryOver<Value>(before: Value, after: Value, present: Value): Value {
  if (saysTheSame(before, present)) return after;
  return applyEdits(present, editsBetween(before, after)).value as Value;
}

/**
 * The same for what the author is writing: the item in which they write stays, although somebody else has removed it.
 * `broughtBack` are those items.
 */
export function carryOverWriting(
  before: unknown,
  after: unknown,
  present: unknown,
): { value: unknown; broughtBack: unknown[] } {
  if (saysTheSame(before, present)) return { value: after, broughtBack: [] };
  const { value, unfit } = applyEdits(present, editsBetween(before, after));
  const edits = editsBringingBack(unfit, after, value);
  return { value: applyEdits(value, edits).value, broughtBack: edits.map((edit) => edit.value) };
}

/** Applied to `before`, they give `after`. */
export function editsBetween(before: unknown, after: unknown): ValueEdit[] {
  const edits: ValueEdit[] = [];
  collectEdits(before, after, [], edits);
  return edits;
}

/** The same for whoever makes them when others may have written there too. */
export const editsWithFormer = (before: unknown, after: unknown): ValueEdit[] =>
  editsBetween(before, after).map((edit) => ({ ...edit, former: valueAt(edit.path, before) ?? null }));

/** Whether the edit would take away what others have written there since its writer knew the place. */
export function replacesOthers(edit: ValueEdit, present: unknown): boolean {
  const isMove = edit.value === undefined && edit.behind !== undefined;
  if (edit.former === undefined || isMove) return false;
  const there = valueAt(edit.path, present);
  if (isMissing(there) || there === "" || isEmpty(there) || keepsContainer(edit, there)) return false;
  return !saysTheSame(there, edit.former) && !saysTheSame(there, edit.value);
}

function collectEdits(before: unknown, after: unknown, path: readonly PathStep[], edits: ValueEdit[]): void {
  if (Object.is(before, after)) return;
  const knownEdits = edits.length;
  if (isRecord(after) && (isRecord(before) || isMissing(before))) {
    for (const name of new Set([...Object.keys(before ?? {}), ...Object.keys(after)])) {
      collectEdits(memberOf(before, name), memberOf(after, name), [...path, name], edits);
    }
    if (isMissing(before) && edits.length === knownEdits) edits.push({ path, value: after });
    return;
  }
  if (isListWithIds(after) && (isListWithIds(before) || isMissing(before))) {
    collectListEdits(before ?? [], after, path, edits);
    if (isMissing(before) && edits.length === knownEdits) edits.push({ path, value: after });
    return;
  }
  if (after === undefined) {
    if (isListWithIds(before)) collectListEdits(before, [], path, edits);
    if (isRecord(before) && path.length === 0) {
      for (const name of Object.keys(before)) collectEdits(memberOf(before, name), undefined, [name], edits);
    }
    edits.push({ path });
  } else if (!saysTheSame(before, after)) edits.push({ path, value: after });
}

function collectListEdits(before: Item[], after: Item[], path: readonly PathStep[], edits: ValueEdit[]): void {
  const { from, formerEnd, end } = changedRange(before, after);
  const changed = after.slice(from, end);
  const formerPlaces = new Map(before.slice(from, formerEnd).map((item, place) => [itemId(item), from + place]));
  const left = new Set(changed.map(itemId));
  for (const id of formerPlaces.keys()) if (!left.has(id)) edits.push({ path: [...path, { id }] });

  const inPlace = longestRise(changed.map((item) => formerPlaces.get(itemId(item))));
  let behind = from === 0 ? null : itemId(after[from - 1]);
  for (const item of changed) {
    const id = itemId(item);
    const itemPath = [...path, { id }];
    const place = formerPlaces.get(id);
    if (place === undefined) edits.push({ path: itemPath, value: item, behind });
    else {
      if (!inPlace.has(place)) edits.push({ path: itemPath, behind });
      collectEdits(before[place], item, itemPath, edits);
    }
    behind = id;
  }
}

/** The most numbers that can stay where they are while all others are moved between them. */
function longestRise(numbers: readonly (number | undefined)[]): Set<number> {
  /** By length, less one: the lowest number that ends a rise of that length. */
  const ends: number[] = [];
  const previous = new Map<number, number | undefined>();
  for (const number of numbers) {
    if (number === undefined) continue;
    const isHighest = number > (ends.at(-1) ?? -1);
    const length = isHighest ? ends.length : ends.findIndex((end) => end > number);
    previous.set(number, ends[length - 1]);
    ends[length] = number;
  }
  const rise = new Set<number>();
  for (let number = ends.at(-1); number !== undefined; number = previous.get(number)) rise.add(number);
  return rise;
}

/**
 * The value with the edits made in it, and the edits that do not fit: their item is gone, or an item with the id of their
 * new one is there already. A record or list that is missing counts as an empty one. What no edit touches stays the same
 * object.
 */
export function applyEdits(present: unknown, edits: readonly ValueEdit[]): { value: unknown; unfit: ValueEdit[] } {
  const lists = new OwnLists();
  const unfit: ValueEdit[] = [];
  let value = present;
  for (const edit of edits) {
    const changed = withEdit(value, edit, 0, lists);
    if (changed === DOES_NOT_FIT) unfit.push(edit);
    else value = changed;
  }
  return { value, unfit };
}

/**
 * What puts back into `present` the items of `after` that somebody else has removed while the author wrote in them. `unfit`
 * are the author's edits that found no place.
 */
export function editsBringingBack(unfit: readonly ValueEdit[], after: unknown, present: unknown): ValueEdit[] {
  const edits = new Map<unknown, ValueEdit>();
  for (const { path, value, behind } of unfit) {
    // Whoever only moves or empties something has not written in it.
    if (value === undefined) continue;
    const place = valuesAlong(path, present).length;
    const [list, item] = valuesAlong(path.slice(0, place), after).slice(-2);
    const isInside = place < path.length || behind === undefined;
    if (!isInside || !Array.isArray(list) || !isRecord(item)) continue;
    const leader = list[list.indexOf(item) - 1];
    edits.set(item, { path: path.slice(0, place), value: item, behind: leader === undefined ? null : itemId(leader) });
  }
  return [...edits.values()];
}

const DOES_NOT_FIT = Symbol("does not fit");

/** `depth`: how many steps of the edit's path lead to `present`. */
function withEdit(present: unknown, edit: ValueEdit, depth: number, lists: OwnLists): unknown {
  const step = edit.path[depth];
  if (step === undefined) return keepsContainer(edit, present) ? present : edit.value;
  if (typeof step !== "string") return withItemEdit(present, edit, depth, step.id, lists);
  if (!isRecord(present) && !isMissing(present)) return DOES_NOT_FIT;
  const former = memberOf(present, step);
  const member = withEdit(former, edit, depth + 1, lists);
  if (member === DOES_NOT_FIT) return DOES_NOT_FIT;
  if (member === former) return present;
  const { [step]: _replaced, ...others } = present ?? {};
  return member === undefined ? others : { ...present, [step]: member };
}

function withItemEdit(present: unknown, edit: ValueEdit, depth: number, id: string, lists: OwnLists): unknown {
  if (!Array.isArray(present) && !isMissing(present)) return DOES_NOT_FIT;
  const former: readonly unknown[] = present ?? [];
  const place = placeOf(former, id);
  const isItsOwnEdit = depth === edit.path.length - 1;

  if (isItsOwnEdit && edit.behind !== undefined) {
    const isNew = edit.value !== undefined;
    if (isNew && place >= 0) return saysTheSame(former[place], edit.value) ? present : DOES_NOT_FIT;
    if (!isNew && place < 0) return DOES_NOT_FIT;
    const list = lists.own(former);
    const item = isNew ? edit.value : list.splice(place, 1)[0];
    const leader = edit.behind === null ? -1 : placeOf(list, edit.behind);
    list.splice(leader < 0 && edit.behind !== null ? list.length : leader + 1, 0, item);
    return list;
  }

  const isRemoval = isItsOwnEdit && edit.value === undefined;
  if (place < 0) return isRemoval ? present : DOES_NOT_FIT;
  const item = withEdit(former[place], edit, depth + 1, lists);
  if (item === DOES_NOT_FIT) return DOES_NOT_FIT;
  if (item === former[place]) return present;
  const list = lists.own(former);
  if (isRemoval) list.splice(place, 1);
  else list[place] = item;
  return list;
}

/** Copies each list once, however many edits it takes. */
class OwnLists {
  private readonly copies = new Set<readonly unknown[]>();

  own(list: readonly unknown[]): unknown[] {
    if (this.copies.has(list)) return list as unknown[];
    const copy = [...list];
    this.copies.add(copy);
    return copy;
  }
}

/** Where an item of the list was found last. Edits ask for thousands of them, mostly in their order. */
const lastPlaces = new WeakMap<readonly unknown[], number>();

function placeOf(list: readonly unknown[], id: string): number {
  const start = lastPlaces.get(list) ?? 0;
  for (let step = 0; step < list.length; step++) {
    const place = (start + step) % list.length;
    if (itemId(list[place]) !== id) continue;
    lastPlaces.set(list, place);
    return place;
  }
  return -1;
}

/**
 * An edit that brings an empty record or list only asks that there be one. A list with ids, or the whole value, is emptied
 * before it is removed: what is in it then was put there by somebody else.
 */
function keepsContainer({ value, path }: ValueEdit, present: unknown): boolean {
  if (value !== undefined) return isEmpty(value) && (isRecord(value) ? isRecord(present) : isListWithIds(present));
  return path.length === 0 && isRecord(present) ? saysSomething(present) : !isEmpty(present) && isListWithIds(present);
}

/** Not what every stored field has that nobody has written in: empty lists, and the stamp of a ledger. */
const saysSomething = (field: Record<string, unknown>): boolean =>
  Object.entries(field).some(([name, value]) => !(name in ledgerStamp) && !isMissing(value) && !isEmpty(value));

const isEmpty = (value: unknown): boolean =>
  typeof value === "object" && value !== null && Object.keys(value).length === 0;

const isMissing = (value: unknown): value is null | undefined => value === undefined || value === null;

/** A record also answers to names that every object has, such as "constructor". */
const memberOf = (record: unknown, name: string): unknown =>
  isRecord(record) && Object.hasOwn(record, name) ? record[name] : undefined;

type Item = Record<string, unknown>;

/** What tells an item from its neighbours; empty where nothing does. */
export function itemId(item: unknown): string {
  if (!isRecord(item)) return "";
  return [item.id, item.refId, item.character_id].find(isFilledText) ?? "";
}

function isListWithIds(value: unknown): value is Item[] {
  if (!Array.isArray(value)) return false;
  const ids = new Set(value.map(itemId));
  return ids.size === value.length && !ids.has("");
}

const valueAt = (path: readonly PathStep[], value: unknown): unknown => valuesAlong(path, value)[path.length];

/** What lies along a path, from the value itself to the last thing that is there. */
export function valuesAlong(path: readonly PathStep[], value: unknown): unknown[] {
  const values = [value];
  for (const step of path) {
    const present = values.at(-1);
    const next = typeof step === "string" ? memberOf(present, step) : itemOf(listOf(present), step.id);
    if (next === undefined) break;
    values.push(next);
  }
  return values;
}

const itemOf = (list: readonly unknown[], id: string): unknown => list[placeOf(list, id)];

/** For stored values. A member that is spelled out as undefined is never stored. Loops, because a book has megabytes. */
export function saysTheSame(previous: unknown, next: unknown): boolean {
  if (Object.is(previous, next)) return true;
  if (Array.isArray(previous) && Array.isArray(next)) {
    if (previous.length !== next.length) return false;
    for (let index = 0; index < next.length; index++) {
      if (!saysTheSame(previous[index], next[index])) return false;
    }
    return true;
  }
  if (!isRecord(previous) || !isRecord(next)) return false;
  for (const name in next) if (!saysTheSame(previous[name], next[name])) return false;
  for (const name in previous) if (previous[name] !== undefined && !Object.hasOwn(next, name)) return false;
  return true;
}
