import type { TagCategory, TagRegistry } from "@tessary/shared-contracts";

/** The one name under which a tagged thing is known, whichever of its names a chapter uses. */
export function normalizeTag({ entries }: TagRegistry, category: TagCategory, rawName: string): string {
  const name = rawName.trim();
  const known = entries.find(
    (entry) => entry.category === category && (entry.canonicalName === name || entry.aliases.includes(name)),
  );
  return known?.canonicalName ?? name;
}

/** Notes in `registry` itself that a chapter mentions the tag. */
export function normalizeAndRegister(
  registry: TagRegistry,
  category: TagCategory,
  rawName: string,
  chapterNumber: number,
): { registry: TagRegistry; canonical: string } {
  const name = rawName.trim();
  const canonical = normalizeTag(registry, category, rawName);
  const id = `${category}:${canonical}`;
  const entry = registry.entries.find((candidate) => candidate.id === id);
  if (entry) {
    entry.lastSeenChapter = Math.max(entry.lastSeenChapter, chapterNumber);
    if (name !== canonical && !entry.aliases.includes(name)) entry.aliases.push(name);
  } else {
    registry.entries.push({ id, category, canonicalName: canonical, aliases: [], lastSeenChapter: chapterNumber });
  }
  return { registry, canonical };
}
