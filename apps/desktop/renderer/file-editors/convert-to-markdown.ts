/*
 * Has the desktop side write the Markdown file, reads it back, opens it in a tab and tells the
 * author how it went. Each wait is followed by a check that ends the work silently if what was
 * open at the start no longer is.
 */
import { errorMessage } from "@tessary/shared-contracts";
import type { AppStore } from "../store/app-store";
import { baseName, normalizePath } from "../store/project/project-paths";
import { stillOpen } from "../store/project/still-open";
import { tellAuthor } from "../store/tell-author";

/** Writes a Word document's text beside it as Markdown and opens that. Without a project nothing happens. */
export async function convertToMarkdown(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  path: string,
): Promise<void> {
  const project = getState().currentProject?.path;
  if (!project) return;
  // Made before the first wait, so that later checks compare with the state at the start.
  const isStillOpen = stillOpen(getState);
  try {
    const written = await desktop.docxToMarkdown(path, project);
    if (!isStillOpen()) return;
    if (!written) {
      tellAuthor({ getState }, "error", "fileEditor.docxConvertFailed");
      return;
    }
    // A file that can't be read gives null and opens as an empty text.
    const text = (await desktop.readFile(written)) ?? "";
    if (!isStillOpen()) return;
    const name = baseName(written);
    getState().openFile(normalizePath(written), name, text, { kind: "text" });
    // Not awaited: a failed count is only logged, and the success message still appears.
    getState()
      .refreshWordCount()
      .catch((error) => console.warn("[file-editors] the words were not counted:", errorMessage(error)));
    tellAuthor({ getState }, "success", "fileEditor.docxConverted", { name });
  } catch (error) {
    console.warn(`[file-editors] "${path}" was not converted:`, errorMessage(error));
    // The failure is logged in any case, but shown only while the check still holds.
    if (isStillOpen())
      tellAuthor({ getState }, "error", "fileEditor.docxNotConverted", { reason: errorMessage(error) });
  }
}
