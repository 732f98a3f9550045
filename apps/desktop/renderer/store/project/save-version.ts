import { errorMessage } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppStore } from "../app-store";
import { useToastStore } from "../toasts";
import { baseName } from "./project-paths";

/**
 * Makes a version of the open project. It records what lies on the disk, so everything typed is saved first. When that
 * or the version itself fails, the author is told and the answer is false.
 */
export async function saveVersion(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  message: string,
  tag?: string,
): Promise<boolean> {
  const projectPath = getState().currentProject?.path;
  if (!projectPath) return false;
  try {
    const { failed, error } = await getState().flushDirty();
    const unsaved = error ?? failed.map(baseName).join(", ");
    if (unsaved) throw new Error(unsaved);
    // A refused field has told the author already, and stays out of the version.
    await getState().whenFieldsSaved();
    await desktop.gitCreateNode(projectPath, message, tag);
    return true;
  } catch (error) {
    const text = translate(getState().resolvedLocale, "overview.snapshotFailed", { reason: errorMessage(error) });
    useToastStore.getState().showToast(text, "error");
    return false;
  }
}
