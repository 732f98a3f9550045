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
