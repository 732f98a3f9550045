import { WINDOWS_RESERVED_NAMES } from "@tessary/shared-contracts";

// A slug names a document and its file: Latin letters, digits, Chinese characters, "_" and "-".

export const SLUG_MAX_LEN = 80;
/** The last number that is tried behind a slug that other documents have too. */
const MAX_CONFLICT_ATTEMPTS = 100;

/** A slug made from a title or a file name. */
export function slugifyDocument(title: string): string {
  const dashed = title.replace(/\.md$/i, "").replace(/[^\w\u4E00-\u9FFF]+/g, "-");
  const slug = withoutOuterDashes(withoutOuterDashes(dashed).slice(0, SLUG_MAX_LEN)) || "untitled";
  return isDeviceName(slug) ? `${slug}-doc` : slug;
}

/** The slug itself, else with the first free number behind it. */
export function firstFreeSlug(
  baseSlug: string,
  isFree: (slug: string) => boolean,
  numbered = (number: number) => `${baseSlug}-${number}`,
): string {
  if (isFree(baseSlug)) return baseSlug;
  for (let number = 2; number <= MAX_CONFLICT_ATTEMPTS; number++) if (isFree(numbered(number))) return numbered(number);
  return numbered(Date.now());
}

/** Windows takes these for a printer or the like, whatever the extension. */
export const isDeviceName = (slug: string) => WINDOWS_RESERVED_NAMES.has(slug.toLowerCase());

export const withoutOuterDashes = (text: string) => text.replace(/^-+|-+$/g, "");
