import type { TextValues } from "../../locales/translate";

interface DegradedIndex {
  pending: number;
  /** The models whose vectors are stored. */
  storedModels?: readonly string[];
  configuredModelId: string | null;
}

/** Why a search by meaning misses entries, and what helps: keys of texts with their values. */
export function degradedLines({ pending, storedModels = [], configuredModelId }: DegradedIndex) {
  const differing = configuredModelId ? storedModels.filter((model) => model !== configuredModelId) : [];
  const lines: { key: string; values?: TextValues }[] = [];
  const [stored] = differing;
  if (stored !== undefined && storedModels.length > 1) {
    lines.push({ key: "kbIndex.degradedMixed", values: { n: storedModels.length } });
  } else if (stored !== undefined) {
    lines.push({ key: "kbIndex.degradedModel", values: { stored, configured: configuredModelId ?? "" } });
  }
  if (pending > 0) lines.push({ key: "kbIndex.degradedPending", values: { n: pending } });
  return [...lines, { key: "kbIndex.degradedAction" }];
}
