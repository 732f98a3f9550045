import type { AppState } from "../../store/app-store";

/** The second pane would show the active file too. */
export const splitCollides = ({ splitDirection, splitFilePath, activeFilePath }: AppState): boolean =>
  (splitDirection === "horizontal" || splitDirection === "vertical") &&
  splitFilePath !== null &&
  splitFilePath === activeFilePath;
