import {
  isFilledText,
  isRecord,
  listOf,
  recordOf,
  recordsIn,
  type ValueEdit,
  valuesAlong,
} from "@tessary/shared-contracts";
import type { ChangeKind } from "./outline-diff";

type Thing = Record<string, unknown>;

/** Something in the plan that a proposal adds, changes or removes. */
export interface ThingChange {
  kind: ChangeKind;
  /** The member of the field that lists it; empty for what belongs to the field itself. */
  list: string;
  /** As it would be, or as it was when it goes. */
  thing: Thing;
  members: MemberChange[];
}

/** `path`: from the thing to the value, with "." between the names. */
export interface MemberChange {
  path: string;
  before: unknown;
  after: unknown;
}

/** What the system keeps for itself. */
const UNSEEN: ReadonlySet<string> = new Set([
  ...["id", "version", "updatedBy", "created_at", "updated_at", "layout", "locked", "sourceRefs", "grounding"],
  ...[
    "factKey",
    "thread_ref",
    "source",
    "origin_ref",
    "emergedFromGap",
    "source_type",
    "presentationSpans",
    "episodeIndex",
  ],
]);

/** What the record of decisions would hold anew. */
export const decisionsIn = (data: unknown): unknown => ({
  decisions: recordsIn(recordOf(data)?.actions).map(
    ({ decision, reason }) => recordOf(decision) ?? { dropReason: reason },
  ),
});

/** What a field's new value changes in the present one, thing by thing. */
export function planChanges(before: unknown, after: unknown): ThingChange[] {
  if (Array.isArray(before) || Array.isArray(after)) return listChanges("", before, after);
  const [old, proposed] = [recordOf(before) ?? {}, recordOf(after) ?? {}];
  const lists = namesIn(old, proposed).filter((name) => isThings(old[name]) || isThings(proposed[name]));
  const without = (value: Thing) => Object.fromEntries(Object.entries(value).filter(([name]) => !lists.includes(name)));
  const members = memberChanges(without(old), without(proposed));
  return [
    ...(members.length > 0 ? [{ kind: "changed" as const, list: "", thing: {}, members }] : []),
    ...lists.flatMap((name) => listChanges(name, old[name], proposed[name])),
  ];
}

const isThings = (value: unknown): boolean => Array.isArray(value) && value.length > 0 && value.every(isRecord);

/** Changed and new things in the order of the new list, then those that go. */
function listChanges(list: string, before: unknown, after: unknown): ThingChange[] {
  const [old, proposed] = [byKey(before), byKey(after)];
  const added = [...proposed].flatMap(([key, thing]): ThingChange[] => {
    const former = old.get(key);
    const members = memberChanges(former ?? {}, thing);
    return former && members.length === 0 ? [] : [{ kind: former ? "changed" : "added", list, thing, members }];
  });
  const removed = [...old].filter(([key]) => !proposed.has(key));
  return [...added, ...removed.map(([, thing]) => ({ kind: "removed" as const, list, thing, members: [] }))];
}

const byKey = (list: unknown): Map<string, Thing> =>
  new Map(recordsIn(list).map((thing) => [keyOf(thing) ?? JSON.stringify(thing), thing]));

const keyOf = ({ id, refId, character_id }: Thing): string | undefined => [id, refId, character_id].find(isFilledText);

/** Nothing for what is empty on both sides. */
export function memberChanges(before: Thing, after: Thing, prefix = ""): MemberChange[] {
  return namesIn(before, after).flatMap((name): MemberChange[] => {
    const [old, proposed] = [before[name], after[name]];
    if (isRecord(old) || isRecord(proposed)) {
      return memberChanges(recordOf(old) ?? {}, recordOf(proposed) ?? {}, `${prefix}${name}.`);
    }
    const isSame = JSON.stringify(old ?? "") === JSON.stringify(proposed ?? "") || (isBlank(old) && isBlank(proposed));
    return isSame ? [] : [{ path: prefix + name, before: old, after: proposed }];
  });
}

const isBlank = (value: unknown): boolean =>
  value === undefined || value === null || value === "" || (Array.isArray(value) && value.length === 0);

const namesIn = (...records: Thing[]): string[] =>
  [...new Set(records.flatMap(Object.keys))].filter((name) => !UNSEEN.has(name));

/** What the author calls the things that others refer to by their ids. */
export function namesById(...values: unknown[]): ReadonlyMap<string, string> {
  const names = new Map<string, string>();
  const collect = (value: unknown) => {
    for (const item of Array.isArray(value) ? value : Object.values(recordOf(value) ?? {}).flatMap(listOf)) {
      const name = isRecord(item) && ownName(item);
      if (name && isFilledText(item.id)) names.set(item.id, name);
    }
  };
  for (const value of values) collect(value);
  return names;
}

export const ownName = ({ title, name, label, summary }: Thing): string | undefined =>
  [title, name, label, summary].find(isFilledText);

const MOST_NAMES = 5;

/** What the author calls the things that a proposal's edits are about; not more than a line has room for. */
export function editedNames(edits: unknown, current: unknown): string[] {
  const names = new Set<string>();
  for (const { path, value } of recordsIn(edits) as unknown as ValueEdit[]) {
    if (names.size === MOST_NAMES) break;
    if (!Array.isArray(path) || !path.some(isRecord)) continue;
    const [, ...things] = valuesAlong(path, current);
    const name = [...things, value].flatMap((thing) => (isRecord(thing) && ownName(thing)) || [])[0];
    if (name) names.add(name);
  }
  return [...names];
}
