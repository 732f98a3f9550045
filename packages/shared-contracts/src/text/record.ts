/** An object with named members: not null and not a list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** The value itself where it is a record, so that its members can be read in one go. */
export function recordOf(value: unknown): Record<string, unknown> | undefined {
  return isRecord(value) ? value : undefined;
}

/** The value itself where it has members or items. */
export function objectOf(value: unknown): object | undefined {
  return typeof value === "object" && value !== null ? value : undefined;
}

/** The items of a list; whatever is no list has none. */
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The items of a list that are records. */
export function recordsIn(value: unknown): Record<string, unknown>[] {
  return listOf(value).filter(isRecord);
}

/** The items of a list that are texts. */
export function textsIn(value: unknown): string[] {
  return listOf(value).filter((item) => typeof item === "string");
}

/** A text with at least one character; blanks count. */
export function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/** A text that says anything: blanks alone do not count. */
export function isWrittenText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

/** The text as it stands; empty for whatever is no text. */
export function textIn(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** The text without the blanks around it; empty for whatever is no text. */
export function trimmed(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

/** The text as it stands, blanks included. */
export function textUnlessEmpty(value: unknown): string | undefined {
  return isFilledText(value) ? value : undefined;
}

/** The text as it stands where it says anything. */
export function textUnlessBlank(value: unknown): string | undefined {
  return isWrittenText(value) ? value : undefined;
}

/** The text without the blanks around it where it says anything. */
export function trimmedUnlessBlank(value: unknown): string | undefined {
  return trimmed(value) || undefined;
}
