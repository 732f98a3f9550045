/*
 * Runs one import from the menu: the desktop makes the text and answers with a path relative to
 * the project, the text is read back, and a tab is opened on it. A failure on the way becomes a
 * message to the author, so the caller has no error to catch.
 */
import { errorMessage } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import { baseName, normalizePath } from "../../store/project/project-paths";
import { stillOpen } from "../../store/project/still-open";
import { tellAuthor } from "../../store/tell-author";

/** Lets the author pick a Word file, which becomes a text in the project folder, and opens that. */
export async function importWord({ getState, desktop }: AppStore): Promise<void> {
  const projectPath = getState().currentProject?.path;
  if (!projectPath) return;
  // Taken before the first await, so that the check after reading notices a switch of project and
  // the text does not open in another one.
  const isStillOpen = stillOpen(getState);
  try {
    const relativePath = await desktop.importDocx(projectPath);
    if (!relativePath) return;
    const path = normalizePath(`${projectPath}${relativePath}`);
    // A file that reads as null or undefined opens as an empty text.
    const text = (await desktop.readFile(path)) ?? "";
    if (!isStillOpen()) return;
    getState().openFile(path, baseName(path), text, { kind: "text" });
    await getState().refreshWordCount();
  } catch (error) {
    console.warn("[importWord] no text was made of the Word file:", errorMessage(error));
    tellAuthor({ getState }, "error", "fileEditor.docxNotConverted", { reason: errorMessage(error) });
  }
}
