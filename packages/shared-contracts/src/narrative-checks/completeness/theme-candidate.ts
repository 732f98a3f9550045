/*
 * Brings together the themes the project declares, the motifs mapped to them and the lines that
 * point to a theme. Any one of the three is enough for a candidate.
 */
import type { SceneGraph } from "../../scene-graph/scene-records";

/** How deep a motif of the story carries its theme. */
export interface ThemeMapping {
  cardId: string;
  cardName: string;
  surface?: string;
  middle?: string;
  deep?: string;
}

export interface ProjectTheme {
  declaredThemes?: readonly string[];
  themeMappings?: readonly ThemeMapping[];
}

export interface ThemeCandidate {
  declaredThemes: string[];
  themeMappings: ThemeMapping[];
  linesAnchoringTheme: { lineId: string; lineName: string; themeRef: string }[];
}

/** Null for a story without any theme. */
export function collectThemeCandidates(
  projectTheme: ProjectTheme | null | undefined,
  sceneGraph: Pick<SceneGraph, "lines"> | null | undefined,
): ThemeCandidate | null {
  // The lists are copied, so adding to the candidate's lists leaves the project's own untouched.
  const theme: ThemeCandidate = {
    declaredThemes: [...(projectTheme?.declaredThemes ?? [])],
    themeMappings: [...(projectTheme?.themeMappings ?? [])],
    linesAnchoringTheme: (sceneGraph?.lines ?? []).flatMap(({ id, name, themeRef }) =>
      themeRef ? [{ lineId: id, lineName: name, themeRef }] : [],
    ),
  };
  // Relies on every member being a list; another kind of member would need its own check.
  return Object.values(theme).some((list) => list.length > 0) ? theme : null;
}
