import type { MaterialDetail } from "@tessary/shared-contracts";
import type { AppStore } from "../store/app-store";
import { copyMaterialPath, materialRequests } from "../store/materials/material-requests";
import { baseName, normalizePath } from "../store/project/project-paths";
import { stillOpen } from "../store/project/still-open";
import { findPassage, type Passage } from "./find-passage";

/** The Markdown copies of materials, of the library as of projects. */
export const isDerivedText = (path: string): boolean => path.includes("/materials/.derived/");

/** "copied": the library lies outside the project, so its path is on the clipboard. "left": another project is open now. */
export type DerivedTextOpening =
  | { outcome: "opened" | "missing" | "failed" | "left" }
  | { outcome: "copied"; path: string };

/** Opens the text of a material in a tab: at a passage, or with the marks of its chapters in sight, to be corrected. */
export async function openDerivedText(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  materialId: string,
  passage?: Passage,
): Promise<DerivedTextOpening> {
  const isStillOpen = stillOpen(getState);
  const detail = await materialRequests(desktop)
    .getMaterialDetail(materialId)
    .catch((): MaterialDetail | null => null);
  if (!isStillOpen()) return { outcome: "left" };
  const fullPath = detail?.derivedAbsPath;
  if (!fullPath) return { outcome: "missing" };
  if (detail.material.scope !== "project" || !getState().currentProject) {
    return (await copyMaterialPath(fullPath)) ? { outcome: "copied", path: fullPath } : { outcome: "failed" };
  }
  try {
    const text = await desktop.readFile(fullPath);
    if (!isStillOpen()) return { outcome: "left" };
    if (text === null) return { outcome: "missing" };
    const path = normalizePath(fullPath);
    // A tab that is open keeps its text, which may be newer.
    const shown = getState().openFiles.find((tab) => tab.path === path)?.content ?? text;
    const view = passage ? { reveal: findPassage(shown, passage) } : { asSource: true };
    getState().openFile(path, baseName(path), text, view);
    return { outcome: "opened" };
  } catch {
    return { outcome: "failed" };
  }
}
