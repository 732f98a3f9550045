/*
 * Reads the models of a key file from numbered lines such as models.0.id. Each round takes the
 * model whose number equals the count so far, reads its defaults, prices and extra body, and adds
 * it to the list. Values out of range or of the wrong form are dropped with a warning that names
 * the model's number, while the model itself stays.
 */
import {
  type DiscoveredModel,
  isRecord,
  type JsonValue,
  MODEL_DEFAULT_RANGES,
  MODEL_PRICING_FIELDS,
  MODEL_PRICING_RANGE,
  type ModelDefaultRange,
  modelCapabilitySchema,
} from "@tessary/shared-contracts";
import { type FlatLines, givenText, isTrue, type WarnOfLine } from "../../ground/flat-file";

/**
 * Gives the prices the same form as the ranges of the defaults, so that readNumbers serves both.
 * Prices may be fractions, hence integer: false.
 */
const PRICING_RANGES = Object.fromEntries(
  MODEL_PRICING_FIELDS.map((field) => [field, { ...MODEL_PRICING_RANGE, integer: false }]),
);

const storedCapability = modelCapabilitySchema.catch("text");

/** The models of a key, in the order of their numbers. The first number that is missing ends the list. */
export function readModelEntries(lines: FlatLines, warn: WarnOfLine): DiscoveredModel[] {
  const models: DiscoveredModel[] = [];
  for (;;) {
    // The count is also the next number to look for, so the loop ends at the first gap even if
    // later numbers exist.
    const modelIndex = models.length;
    const prefix = `models.${modelIndex}`;
    const id = givenText(lines, `${prefix}.id`);
    if (id === undefined) return models;
    const warnOfModel: WarnOfLine = (place, message) => warn({ modelIndex, ...place }, message);
    const defaults = readNumbers(lines, `${prefix}.defaults`, MODEL_DEFAULT_RANGES, (field, value) =>
      warnOfModel({ field, value }, "key file: illegal model default value — field dropped (out of the schema domain)"),
    );
    const pricing = readNumbers(lines, `${prefix}.pricing`, PRICING_RANGES, (field, value) =>
      warnOfModel(
        { field, value },
        "key file: illegal model pricing value — field dropped (must be a non-negative finite number)",
      ),
    );
    const extraBody = readExtraBody(lines, `${prefix}.extraBody`, warnOfModel);
    models.push({
      id,
      capability: storedCapability.parse(lines.get(`${prefix}.capability`)),
      alias: givenText(lines, `${prefix}.alias`) ?? id,
      enabled: isTrue(lines, `${prefix}.enabled`),
      ...(defaults && { defaults }),
      ...(extraBody && { extraBody }),
      ...(pricing && { pricing }),
    });
  }
}

/** The numbers that lie in their range; nothing when there is none. */
function readNumbers<Field extends string>(
  lines: FlatLines,
  prefix: string,
  ranges: Readonly<Record<Field, ModelDefaultRange>>,
  refuse: (field: Field, value: unknown) => void,
): Partial<Record<Field, number>> | undefined {
  const numbers: Partial<Record<Field, number>> = {};
  for (const field of Object.keys(ranges) as Field[]) {
    const value = lines.get(`${prefix}.${field}`);
    const { min, max, integer } = ranges[field];
    // An absent field is normal and must not warn; anything else that fails the check below is
    // refused.
    if (value === undefined) continue;
    // Both ends of the range are allowed, so a price of 0 counts where -1 does not. NaN fails both
    // comparisons.
    const isInRange = typeof value === "number" && value >= min && value <= max;
    // For a field that must be whole, 1.5 is refused even when it lies in the range.
    if (isInRange && (!integer || Number.isInteger(value))) numbers[field] = value;
    else refuse(field, value);
  }
  // Without a usable number the caller gets undefined and leaves the property out altogether.
  return Object.keys(numbers).length > 0 ? numbers : undefined;
}

function readExtraBody(lines: FlatLines, key: string, warn: WarnOfLine): Record<string, JsonValue> | undefined {
  // Tells an absent line, which is normal, from one that is there but gives no text, which is
  // worth a warning.
  if (!lines.has(key)) return undefined;
  const text = givenText(lines, key);
  if (text === undefined) {
    warn({}, "key file: illegal extraBody form — treated as absent");
    return undefined;
  }
  try {
    // JSON.parse also accepts a bare number or null, so valid JSON may still not be an object.
    const body: unknown = JSON.parse(text);
    // Parsed JSON holds nothing but JSON values.
    if (isRecord(body)) return body as Record<string, JsonValue>;
    warn({}, "key file: extraBody is not a JSON object — treated as absent");
  } catch {
    warn({}, "key file: extraBody is broken JSON — treated as absent");
  }
  return undefined;
}
