import { errorMessage } from "@tessary/shared-contracts";
import type { AppStore } from "../store/app-store";
import { stillOpen } from "../store/project/still-open";
import { tellAuthor } from "../store/tell-author";

/** Asks for a picture and makes it the cover of the open project. Answers whether it is stored. */
export async function changeCover(app: Pick<AppStore, "getState" | "desktop">): Promise<boolean> {
  const { getState, desktop } = app;
  const projectPath = getState().currentProject?.path;
  if (!projectPath) return false;
  const isStillOpen = stillOpen(getState);
  let before: string | undefined;
  let coverImage: string;
  try {
    const picture = await desktop.pickCoverImage();
    if (!picture || !isStillOpen()) return false;
    before = getState().currentProject?.coverImage;
    coverImage = await desktop.copyCoverImage(picture, projectPath);
  } catch (error) {
    console.warn("[cover] the picture was not copied:", errorMessage(error));
    return false;
  }
  if (!isStillOpen()) return false;

  getState().updateProjectMeta({ coverImage });
  try {
    await getState().saveProject();
    return isStillOpen();
  } catch (error) {
    // The copy has removed a cover of another kind. Then the new one stays, and the next save stores it.
    const canReturn = !before || (await desktop.pathExists(before).catch(() => false));
    if (!isStillOpen()) return false;
    if (canReturn) getState().updateProjectMeta({ coverImage: before });
    tellAuthor(app, "error", "overview.coverSaveFailed", { reason: errorMessage(error) });
    return false;
  }
}
