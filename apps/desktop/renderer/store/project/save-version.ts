import { errorMessage } from "@tessary/shared-contracts";
import type { AppStore } from "../app-store";
import { tellAuthor } from "../tell-author";
import { baseName } from "./project-paths";
import { refreshChapterList } from "./refresh-document";
import { stillOpen } from "./still-open";

/** Puts everything typed on the disk, where versions are made from. Rejects with what could not be saved. */
export async function saveUnsavedWork({ getState }: Pick<AppStore, "getState">): Promise<void> {
  const { failed, error } = await getState().flushDirty();
  const unsaved = error ?? failed.map(baseName).join(", ");
  if (unsaved) throw new Error(unsaved);
  // A refused field has told the author already, and stays out of the version.
  await getState().whenFieldsSaved();
}

/**
 * Makes a version of the open project. It records what lies on the disk, so everything typed is saved first. When that
 * or the version itself fails, the author is told with the text `failureKey` and the answer is false.
 */
export async function saveVersion(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  message: string,
  tag?: string,
  failureKey = "overview.snapshotFailed",
): Promise<boolean> {
  const projectPath = getState().currentProject?.path;
  if (!projectPath) return false;
  const isStillOpen = stillOpen(getState);
  try {
    await saveUnsavedWork({ getState });
    await countWrittenChapters({ getState, desktop }, projectPath);
    await desktop.gitCreateNode(projectPath, message, tag);
    return true;
  } catch (error) {
    if (isStillOpen()) tellAuthor({ getState }, "error", failureKey, { reason: errorMessage(error) });
    return false;
  }
}

/** The project document notes how long each chapter is: counted later, that would be a change since this version. */
async function countWrittenChapters(store: Pick<AppStore, "getState" | "desktop">, projectPath: string): Promise<void> {
  const { whenChaptersWritten } = store.getState();
  // The list is derived from what the document holds: an order changed just now has to be there.
  await whenChaptersWritten();
  await refreshChapterList(store, projectPath);
  await whenChaptersWritten();
}
