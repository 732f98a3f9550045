import { isRecord, parseJson } from "@tessary/shared-contracts";
import { z } from "zod";

/** A mended list can show what is wrong with its items, and those with their members. */
const MOST_ROUNDS = 4;

/**
 * Small models quote their numbers and lists, and leave out the brackets around a single item. What can only mean one thing
 * is put right; everything else stays as it came, for the tool to refuse. Nothing becomes true: only a plain true may write.
 */
export function mendArguments(schema: z.ZodType, given: unknown): unknown {
  let mended = withKnownNames(schema, given);
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const { error } = schema.safeParse(mended);
    const faults = error?.issues.flatMap((issue) => (issue.code === "invalid_type" ? issue : [])) ?? [];
    const before = mended;
    for (const { path, expected } of faults) mended = changeAt(mended, path, (value) => asExpected(value, expected));
    if (mended === before) break;
  }
  return mended;
}

/** A filter under another tool's spelling would be passed over, and the whole list taken for what was asked for. */
function withKnownNames(schema: z.ZodType, given: unknown): unknown {
  if (!(schema instanceof z.ZodObject) || !isRecord(given)) return given;
  const names = Object.keys(schema.shape);
  const open = names.filter((name) => !Object.hasOwn(given, name));
  const renamed = Object.entries(given).map(([name, value]): [string, unknown] => {
    const [only, another] = names.includes(name) ? [] : open.filter((known) => spelling(known) === spelling(name));
    return [only !== undefined && another === undefined ? only : name, value];
  });
  const isChanged = renamed.some(([name]) => !Object.hasOwn(given, name));
  return isChanged ? Object.fromEntries(renamed) : given;
}

/** "entryId", "entry_id" and "entry_ids" are one name. */
const spelling = (name: string): string => name.toLowerCase().replaceAll("_", "").replace(/s$/, "");

function asExpected(value: unknown, expected: string): unknown {
  const isText = typeof value === "string";
  if (expected === "string") return typeof value === "number" ? String(value) : value;
  if (expected === "number" || expected === "int") {
    return isText && /^\s*-?\d+(?:\.\d+)?\s*$/.test(value) ? Number(value) : value;
  }
  const parsed = isText ? parseJson(value) : undefined;
  if (expected === "array") {
    if (Array.isArray(parsed)) return parsed;
    return (isText && value !== "") || isRecord(value) ? [isRecord(parsed) ? parsed : value] : value;
  }
  return (expected === "object" || expected === "record") && isRecord(parsed) ? parsed : value;
}

/** The same value when nothing changes. */
function changeAt(value: unknown, [key, ...rest]: readonly PropertyKey[], change: (part: unknown) => unknown): unknown {
  if (key === undefined) return change(value);
  if (Array.isArray(value)) {
    const part = value[Number(key)];
    const changed = changeAt(part, rest, change);
    return changed === part ? value : value.with(Number(key), changed);
  }
  if (!isRecord(value)) return value;
  const part = value[String(key)];
  const changed = changeAt(part, rest, change);
  return changed === part ? value : { ...value, [key]: changed };
}
