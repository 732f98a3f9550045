import {
  isRecord,
  normalizeMetaTimestamp,
  type ProjectDocument,
  projectDocumentSchema,
} from "@tessary/shared-contracts";
import type { z } from "zod";
import { repairMetaDefaults } from "./meta-repair";

/** Each round goes up one level at most, and no document is nested this deep. */
const MOST_ROUNDS = 30;
const MOST_NAMED = 10;

type Place = readonly PropertyKey[];

interface LeftOut {
  /** The records and lists around it, the document first. */
  holders: object[];
  name: string;
}

/**
 * Checks a document and leaves out, in place, what breaks its rules: an entry that its record can do without, or else the
 * record. A whole novel must not wait for one card without a name. `loss` names it for the author; what holds nothing, or
 * is only written in an older way, is no loss.
 */
export function keepValidParts(document: Record<string, unknown>): { document: ProjectDocument; loss?: string } {
  let leftOut: LeftOut[] = [];
  const listsWithGaps = new Set<unknown[]>();
  const takeOut = (place: Place, holders: object[]) => {
    const holder = holders.at(-1);
    const key = place.at(-1);
    if (!holder || key === undefined) return;
    const value: unknown = Reflect.get(holder, key);
    Reflect.deleteProperty(holder, key);
    // The places of the other items still count in this round.
    if (Array.isArray(holder)) listsWithGaps.add(holder);
    if (value === null) return;
    leftOut = leftOut.filter((part) => !part.holders.includes(value as object));
    leftOut.push({ holders, name: nameOf(place, value) });
  };

  const mend = (place: Place, isMissingList: boolean) => {
    const holders = holdersOf(document, place);
    const holder = holders.at(-1);
    const key = place.at(-1);
    if (!holder || key === undefined) return;
    const value: unknown = Reflect.get(holder, key);
    const inTodaysForm = normalizeMetaTimestamp(value);
    if (inTodaysForm !== value) Reflect.set(holder, key, inTodaysForm);
    else if (value !== undefined) takeOut(place, holders);
    else if (isMissingList) Reflect.set(holder, key, []);
    // The document gets a new one.
    else if (place[0] === "meta") leftOut.push({ holders, name: nameOf(place, value) });
    else takeOut(place.slice(0, -1), holders.slice(0, -1));
  };

  for (let round = 0; round < MOST_ROUNDS; round++) {
    const checked = projectDocumentSchema.safeParse(document);
    if (checked.success) return { document: checked.data, loss: describe(leftOut) };
    for (const issue of checked.error.issues) {
      const isMissingList = issue.code === "invalid_type" && issue.expected === "array";
      for (const place of placesOf(issue)) mend(place, isMissingList);
    }
    for (const list of listsWithGaps) closeGaps(list);
    listsWithGaps.clear();
    repairMetaDefaults(document);
  }
  throw new Error("The project document cannot be brought into order");
}

function placesOf(issue: z.core.$ZodIssue): Place[] {
  return issue.code === "unrecognized_keys" ? issue.keys.map((key) => [...issue.path, key]) : [issue.path];
}

/** Nothing when one of them has been taken out already. */
function holdersOf(document: object, place: Place): object[] {
  const holders = [document];
  for (const key of place.slice(0, -1)) {
    const inner: unknown = Reflect.get(holders.at(-1) ?? {}, key);
    if (typeof inner !== "object" || inner === null) return [];
    holders.push(inner);
  }
  return holders;
}

function closeGaps(list: unknown[]): void {
  let length = 0;
  for (const item of list) if (item !== undefined) list[length++] = item;
  list.length = length;
}

function nameOf(place: Place, value: unknown): string {
  const steps = place.map((key) => (typeof key === "number" ? `第 ${key + 1} 项` : String(key)));
  const { title, name = title, id = name } = isRecord(value) ? value : {};
  const label = name || id;
  return steps.join(" › ") + (label ? `（${label}）` : "");
}

function describe(leftOut: readonly LeftOut[]): string | undefined {
  if (leftOut.length === 0) return undefined;
  const named = leftOut.slice(0, MOST_NAMED).map(({ name }) => name);
  const more = leftOut.length > MOST_NAMED ? `，等 ${leftOut.length} 处` : "";
  return `以下内容缺少必要的部分或格式不对，没有读入：${named.join("、")}${more}`;
}
