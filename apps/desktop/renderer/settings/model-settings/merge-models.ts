import type { ListedModel } from "@tessary/shared-contracts";
import { emptyModelDefaults, emptyModelPricing, type ModelEntryDraft } from "./key-draft";

/**
 * What a provider offers now, laid over the models that the author has. Theirs stay, with everything set for them, also
 * when the provider no longer lists them; new ones come last and are off.
 */
export function mergeDiscoveredModels(
  models: readonly ModelEntryDraft[],
  listed: readonly ListedModel[],
): ModelEntryDraft[] {
  const offered = new Map(listed.map((model) => [model.id, model]));
  const known = models.map((model) => {
    const offer = offered.get(model.id);
    return offer ? { ...model, alias: offer.alias, capability: offer.capability } : model;
  });
  for (const { id } of models) offered.delete(id);
  const added = [...offered.values()].map(({ id, alias, capability }) => ({
    id,
    alias,
    capability,
    enabled: false,
    defaults: emptyModelDefaults,
    extraBody: "",
    pricing: emptyModelPricing,
  }));
  return [...known, ...added];
}
