/*
 * Checks single values of parsed JSON and returns them typed, or throws through `refuse`. Most
 * readers take the container and a key, and use the path for the message alone, so the caller has
 * to keep key and path in step. Where a field is optional, only undefined counts as absent; null
 * is refused like any wrong type. The choice readers take the value itself and serve the level,
 * review and fixability readers, whose choices come from the shared schemas.
 */
import {
  isRecord,
  isWrittenText,
  type LintFixability,
  type LintLevel,
  type LintReview,
  lintFixabilitySchema,
  lintLevelSchema,
  lintReviewSchema,
  textsIn,
} from "@tessary/shared-contracts";

// Every reader names the faulty field by its full path: whoever writes a ruleset has hundreds of them.

type JsonObject = Record<string, unknown>;

/**
 * The return type `never` lets a call stand as the last branch of an expression, and narrows the
 * value after an `if` that ends in it.
 */
export function refuse(path: string, reason: string): never {
  throw new Error(`${path} ${reason}`);
}

/** Blanks around the text are kept: they may be part of an id or a message. */
export function readRequiredString(container: JsonObject, key: string, path: string): string {
  const value = container[key];
  return isWrittenText(value) ? value : refuse(path, "必须是非空字符串。");
}

/**
 * An empty string is accepted and returned as it is.
 */
export function readOptionalString(container: JsonObject, key: string, path: string): string | undefined {
  const value = container[key];
  return value === undefined || typeof value === "string" ? value : refuse(path, "必须是字符串。");
}

export function readOptionalBoolean(container: JsonObject, key: string, path: string): boolean | undefined {
  const value = container[key];
  return value === undefined || typeof value === "boolean" ? value : refuse(path, "必须是布尔值。");
}

/**
 * Optional in spite of its name; `readRequiredPositiveInteger` is the one that insists on a value.
 */
export function readPositiveInteger(container: JsonObject, key: string, path: string): number | undefined {
  return container[key] === undefined ? undefined : readRequiredPositiveInteger(container, key, path);
}

export function readRequiredPositiveInteger(container: JsonObject, key: string, path: string): number {
  const value = container[key];
  return isPositiveInteger(value) ? value : refuse(path, "必须是 ≥1 的整数。");
}

/**
 * Optional too. Fractions such as 0.5 pass; zero does not, nor does Infinity, which `JSON.parse`
 * returns for a number like 1e999.
 */
export function readPositiveNumber(container: JsonObject, key: string, path: string): number | undefined {
  const value = container[key];
  if (value === undefined) return undefined;
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? value : refuse(path, "必须是正数。");
}

export function readRequiredStringArray(container: JsonObject, key: string, path: string): string[] {
  // An element that is no string throws before anything is trimmed. [" a ", "  "] becomes ["a"],
  // while ["  "] ends up empty and is refused.
  const items = readTexts(container, key, path)
    .map((item) => item.trim())
    .filter((item) => item !== "");
  return items.length > 0 ? items : refuse(path, "至少需要一个非空字符串。");
}

/** As written: a blank may be what replaces the match, and an empty text deletes it. */
export function readReplacementArray(container: JsonObject, key: string, path: string): string[] {
  const items = readTexts(container, key, path);
  return items.length > 0 ? items : refuse(path, "至少需要一个字符串；删除规则使用空字符串。");
}

/**
 * Values are trimmed and must not be blank; names stay as written.
 */
export function readOptionalStringRecord(
  container: JsonObject,
  key: string,
  path: string,
): Record<string, string> | undefined {
  const value = container[key];
  if (value === undefined) return undefined;
  if (!isRecord(value)) refuse(path, "必须是对象。");
  return Object.fromEntries(
    Object.keys(value).map((name) => [name, readRequiredString(value, name, `${path}.${name}`).trim()]),
  );
}

export function readRuleLevel(container: JsonObject, key: string, path: string): LintLevel {
  return readChoice(container[key], path, lintLevelSchema.options);
}

export function readOptionalReview(container: JsonObject, key: string, path: string): LintReview | undefined {
  return readOptionalChoice(container[key], path, lintReviewSchema.options);
}

export function readOptionalFixability(container: JsonObject, key: string, path: string): LintFixability | undefined {
  return readOptionalChoice(container[key], path, lintFixabilitySchema.options);
}

export function readOptionalChoice<Choice extends string>(
  value: unknown,
  path: string,
  choices: readonly Choice[],
): Choice | undefined {
  return value === undefined ? undefined : readChoice(value, path, choices);
}

export function readChoice<Choice extends string>(value: unknown, path: string, choices: readonly Choice[]): Choice {
  const chosen = choices.find((choice) => choice === value);
  // Joins all but the last choice with 、 and puts 或 before the last: "high、medium 或 low", or "doc
  // 或 paragraph" for two. It takes at least two choices to read properly.
  return chosen ?? refuse(path, `必须是 ${choices.slice(0, -1).join("、")} 或 ${choices.at(-1)}。`);
}

/**
 * Safe integers only: 2.5, the string "3" and 2 ** 53 all fail.
 */
export function isPositiveInteger(value: unknown): value is number {
  return typeof value === "number" && Number.isSafeInteger(value) && value >= 1;
}

/** The record without its absent fields, so that "has the field" and "has a value" mean the same. */
export function compactObject<Fields extends object>(fields: Fields): Fields {
  // Removes undefined alone; null, false, 0 and "" stay. It works on one level, so nested objects
  // have to be compacted by their own readers.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;
}

function readTexts(container: JsonObject, key: string, path: string): string[] {
  const value = container[key];
  // Runs before the array check, so `textsIn` has to cope with any value. Comparing the lengths
  // makes ["a", 1] a fault and keeps it from shrinking to ["a"].
  const items = textsIn(value);
  return Array.isArray(value) && items.length === value.length ? items : refuse(path, "必须是字符串数组。");
}
