import type { ModelDefaults } from "../model-defaults";
import { globMatch } from "./glob-match";
import { REGISTRY_ENTRIES, type RegistryEntry } from "./registry-entries";

/** What the catalogue tells about one model id. */
export type ModelInfo = Omit<RegistryEntry, "pattern">;

/** A relay's key lists hundreds of models, and every model call reads all of them. */
const knownInfo = new Map<string, ModelInfo>();

/** Never fails: a model that no entry knows is taken for a text model. */
export function resolveModelInfo(modelId: string): Readonly<ModelInfo> {
  const known = knownInfo.get(modelId);
  if (known) return known;
  const info = lookUp(modelId);
  knownInfo.set(modelId, info);
  return info;
}

function lookUp(modelId: string): ModelInfo {
  const entry = matchRegistryEntry(modelId);
  if (entry) return infoFromEntry(entry, buildAlias(entry, modelId));
  const name = withoutVendor(modelId);
  const nameEntry = matchRegistryEntry(name);
  return nameEntry ? infoFromEntry(nameEntry, name) : { capability: "text", alias: name };
}

/** The same, with the limits that the author set for this model in place of the catalogue's. */
export function resolveModelInfoWithDefaults(modelId: string, defaults?: ModelDefaults): Readonly<ModelInfo> {
  const info = resolveModelInfo(modelId);
  const { contextWindow = info.limits?.contextWindow, maxOutputTokens = info.limits?.maxOutputTokens } = defaults ?? {};
  if (contextWindow === undefined && maxOutputTokens === undefined) return info;
  return {
    ...info,
    limits: { ...(contextWindow && { contextWindow }), ...(maxOutputTokens && { maxOutputTokens }) },
  };
}

export function matchRegistryEntry(modelId: string): RegistryEntry | undefined {
  return REGISTRY_ENTRIES.find(({ pattern }) => globMatch(pattern, modelId));
}

export function infoFromEntry({ pattern: _, ...known }: RegistryEntry, alias: string): ModelInfo {
  return { ...known, alias };
}

/** The family's name, then what the id says beyond it: "GPT-4o mini". */
export function buildAlias({ pattern, alias }: RegistryEntry, modelId: string): string {
  if (modelId.includes("/")) return withoutVendor(modelId);
  const star = pattern.indexOf("*");
  if (star === -1) return alias;
  const suffix = pattern.slice(star + 1);
  let tail = modelId.slice(star);
  if (suffix && tail.toLowerCase().endsWith(suffix.toLowerCase())) tail = tail.slice(0, -suffix.length);
  tail = tail.replace(/^[-_]+/, "");
  // The family's number may go on: "gpt-5.1" is "GPT-5.1".
  if (tail.startsWith(".")) return alias + tail;
  return tail ? `${alias} ${tail}` : alias;
}

/** Relays list their models as "vendor/model". */
function withoutVendor(modelId: string): string {
  return modelId.slice(modelId.lastIndexOf("/") + 1);
}
