import {
  isFilledText,
  type ProjectTheme,
  recordOf,
  recordsIn,
  type ThemeMapping,
  trimmed,
} from "@tessary/shared-contracts";

/** Fields of the project document as they were stored, unchecked. */
export interface ThemedProject {
  project_theme?: unknown;
  creative_brief?: unknown;
  asset_cards?: unknown;
}

/** The themes that the author has named, and how the motifs of the story carry them. */
export function buildProjectTheme(project: ThemedProject): ProjectTheme | undefined {
  const themes = [project.project_theme, recordOf(project.creative_brief)?.theme].map(trimmed);
  const declaredThemes = [...new Set(themes.filter(isFilledText))];
  const themeMappings = recordsIn(project.asset_cards).flatMap(mappingOf);
  return declaredThemes.length + themeMappings.length > 0 ? { declaredThemes, themeMappings } : undefined;
}

function mappingOf({ id, type, name, themeMapping }: Record<string, unknown>): ThemeMapping[] {
  if (type !== "visual_motif" || !isFilledText(id)) return [];
  const layers = (["surface", "middle", "deep"] as const).flatMap((layer) => {
    const meaning = trimmed(recordOf(themeMapping)?.[layer]);
    return meaning ? [[layer, meaning]] : [];
  });
  if (layers.length === 0) return [];
  return [{ cardId: id, cardName: typeof name === "string" ? name : id, ...Object.fromEntries(layers) }];
}
