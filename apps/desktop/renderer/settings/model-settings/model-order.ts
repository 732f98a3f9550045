import type { ModelEntryDraft } from "./key-draft";

/** Places in the draft as the page shows them: models that are on come first. */
export const displayOrder = (models: readonly Pick<ModelEntryDraft, "enabled">[]): number[] =>
  [...models.keys()].sort((one, other) => Number(models[other]?.enabled) - Number(models[one]?.enabled));

/** Tells the rows apart, also where a provider lists an id twice or none at all. */
export function modelRowKeys(models: readonly Pick<ModelEntryDraft, "id">[]): string[] {
  const seen = new Set<string>();
  return models.map(({ id }, index) => {
    const name = id.trim();
    if (!name) return `model-${index}`;
    if (seen.has(name)) return `${name}-${index}`;
    seen.add(name);
    return name;
  });
}
