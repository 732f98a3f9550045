import type { JsonValue } from "../record-rules/json-value";
import { isRecord } from "../text/record";

/** Marks a reference to another subject inside the value of a patch. */
export const WORLD_SUBJECT_REF_PREFIX = "subject://";

export function createSubjectRef(subjectId: string): string {
  return `${WORLD_SUBJECT_REF_PREFIX}${subjectId}`;
}

/** The subject's id, or null for any other text. */
export function parseSubjectRef(reference: string): string | null {
  if (!reference.startsWith(WORLD_SUBJECT_REF_PREFIX)) return null;
  return reference.slice(WORLD_SUBJECT_REF_PREFIX.length) || null;
}

/** The subjects that a value refers to, at any depth. The names of members do not count. */
export function subjectsReferredTo(value: JsonValue | undefined): string[] {
  if (typeof value === "string") return [parseSubjectRef(value)].filter((id) => id !== null);
  if (Array.isArray(value)) return value.flatMap(subjectsReferredTo);
  return isRecord(value) ? Object.values(value).flatMap(subjectsReferredTo) : [];
}

/** "Iron  Gate" and "item:Iron Gate" both give "iron-gate". */
export function worldSubjectSlug(nameOrSlug = ""): string {
  const slug = nameOrSlug
    .trim()
    .toLowerCase()
    .replace(/^(?:[a-z]+:)+/, "")
    .replace(/[\s-]+/g, "-")
    .replace(/^-|-$/g, "");
  return slug || "unnamed";
}

export function worldSubjectId(type?: string, nameOrSlug?: string): string {
  return `${subjectType(type)}:${worldSubjectSlug(nameOrSlug)}`;
}

/** Equal for "iron_gate", "iron-gate" and "Iron Gate": how a subject is recognised, whatever its type. */
export function worldSubjectSlugKey(nameOrSlug?: string): string {
  return worldSubjectSlug(nameOrSlug).replace(/[-_]/g, "");
}

/** How a subject is recognised among those of its type. */
export function worldSubjectMatchKey(type?: string, nameOrSlug?: string): string {
  return `${subjectType(type)}:${worldSubjectSlugKey(nameOrSlug)}`;
}

function subjectType(type = ""): string {
  return type.trim().toLowerCase() || "entity";
}
