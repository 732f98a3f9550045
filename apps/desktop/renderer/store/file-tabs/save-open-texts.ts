import type { GetState } from "../create-slice";
import { flushPendingEditorContent } from "./editor-flush";
import { isUnsaved } from "./file-tab";

/**
 * For work of the main process that reads a file which may be open here: saves the unsaved tabs that are meant. Answers
 * the name of the first that could not be saved, or whose file somebody else has changed too.
 */
export async function saveOpenTexts(get: GetState, isMeant: (path: string) => boolean): Promise<string | undefined> {
  flushPendingEditorContent();
  for (const { path, name, externalState } of get().openFiles.filter((tab) => isUnsaved(tab) && isMeant(tab.path))) {
    if (externalState || !(await get().saveFile(path))) return name;
  }
  return undefined;
}
