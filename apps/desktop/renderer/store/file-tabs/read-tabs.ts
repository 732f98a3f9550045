import { type BrimelDesktop, errorMessage, type UnsavedText } from "@tessary/shared-contracts";
import { isNeverText } from "../../project-files/file-kinds";
import type { FileTab } from "./file-tab";
import type { SavedTab } from "./tab-session";

/** Null for a file that is gone or cannot be read. Films and the like are never read: their tab shows no text. */
export async function readTabText(desktop: BrimelDesktop, path: string): Promise<string | null> {
  return isNeverText(path) ? "" : orNull(path, desktop.readFile(path));
}

/**
 * What a remembered tab shows today. Pictures do not come back, and neither does a text whose file is gone. What the author
 * had typed there and was not saved does. Where others have changed the file too, which text is to stay is for them to decide.
 */
export async function readSavedTab(
  desktop: BrimelDesktop,
  saved: SavedTab,
  unsaved?: UnsavedText,
): Promise<Omit<FileTab, "id"> | null> {
  if (saved.kind === "image") return null;
  if (saved.kind === "docx") return { ...saved, content: "", savedContent: "", isOnItsWay: true };
  const content = await readTabText(desktop, saved.path);
  if (unsaved && unsaved.text !== content) {
    if (unsaved.isFileUntouched && content !== null) return { ...saved, content: unsaved.text, savedContent: content };
    const othersText = content ?? "";
    const externalState = content === null ? "deleted" : "changed";
    return { ...saved, content: unsaved.text, savedContent: othersText, externalState, othersText };
  }
  return content === null ? null : { ...saved, content, savedContent: content };
}

export const readWordPreview = (desktop: BrimelDesktop, path: string): Promise<string | null> =>
  orNull(path, desktop.docxToHtml(path));

async function orNull(path: string, request: Promise<string | null>): Promise<string | null> {
  try {
    return await request;
  } catch (error) {
    console.warn(`[file-tabs] "${path}" could not be read:`, errorMessage(error));
    return null;
  }
}
