import { createSubjectRef, isRecord, type JsonValue, parseSubjectRef } from "@tessary/shared-contracts";

/**
 * Points the references inside a value to the ids that `resolve` answers; where it answers nothing they stay. Only a
 * text that is a reference as a whole counts. What holds no changed reference comes back as it was.
 */
export function rewriteSubjectRefsInValue(
  value: JsonValue,
  resolve: (subjectId: string) => string | undefined,
): JsonValue {
  if (typeof value === "string") {
    const subjectId = parseSubjectRef(value);
    return subjectId === null ? value : createSubjectRef(resolve(subjectId) ?? subjectId);
  }
  if (Array.isArray(value)) {
    const items = value.map((item) => rewriteSubjectRefsInValue(item, resolve));
    return items.some((item, place) => item !== value[place]) ? items : value;
  }
  if (isRecord(value)) {
    const members = Object.entries(value).map(
      ([name, member]) => [name, rewriteSubjectRefsInValue(member, resolve)] as const,
    );
    return members.some(([name, member]) => member !== value[name]) ? Object.fromEntries(members) : value;
  }
  return value;
}

/** Whether some text inside the value is the reference. The names of members do not count. */
export function containsSubjectRef(value: JsonValue | undefined, targetRef: string): boolean {
  if (Array.isArray(value)) return value.some((item) => containsSubjectRef(item, targetRef));
  if (isRecord(value)) return Object.values(value).some((member) => containsSubjectRef(member, targetRef));
  return value === targetRef;
}
