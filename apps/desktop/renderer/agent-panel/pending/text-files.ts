import { type BrimelDesktop, errorMessage } from "@tessary/shared-contracts";
import type { GetState } from "../../store/create-slice";
import { flushPendingEditorContent } from "../../store/file-tabs/editor-flush";
import type { FileTab } from "../../store/file-tabs/file-tab";
import { baseName } from "../../store/project/project-paths";
import { findOpenFileByPath } from "./target-file";

/** The author's files, open in a tab or not. */
export interface TextFiles {
  get: GetState;
  desktop: Pick<BrimelDesktop, "readFile" | "writeFile" | "keepFormerText" | "deleteEntry" | "pathExists">;
}

/** Null when there is no such file, undefined when it cannot be read. */
export async function readText({ desktop }: TextFiles, path: string): Promise<string | null | undefined> {
  return quietly(
    path,
    async () => (await desktop.readFile(path)) ?? ((await desktop.pathExists(path)) ? undefined : null),
  );
}

export async function writeText({ desktop }: TextFiles, path: string, text: string): Promise<boolean> {
  return (await quietly(path, () => desktop.writeFile(path, text))) === true;
}

export async function deleteFile({ desktop }: TextFiles, path: string): Promise<boolean> {
  const deleted = await quietly(
    path,
    async () => (await desktop.deleteEntry(path)) || !(await desktop.pathExists(path)),
  );
  return deleted === true;
}

/** Lays a copy into the file's history, however soon after another one. */
export async function keepText({ desktop }: TextFiles, path: string, text: string): Promise<void> {
  await quietly(path, () => desktop.keepFormerText(path, text, true));
}

async function quietly<Result>(path: string, request: () => Promise<Result>): Promise<Result | undefined> {
  try {
    return await request();
  } catch (error) {
    console.warn(`[pending-diffs] "${path}" refused:`, errorMessage(error));
    return undefined;
  }
}

/**
 * The file's tab with all that the author has typed there. A file that is not open is opened as it stands, and goes to the
 * history: the author has not seen it lately, and may miss days later what an agent's text replaces.
 */
export async function openTab(files: TextFiles, path: string): Promise<FileTab | undefined> {
  flushPendingEditorContent();
  const find = () => findOpenFileByPath(files.get(), path);
  if (!find()) {
    const text = await readText(files, path);
    if (typeof text !== "string") return undefined;
    // It may have been opened meanwhile, and then keeps what was typed there.
    if (!find()) files.get().openFile(path, baseName(path), text);
    await keepText(files, path, text);
  }
  const tab = find();
  return tab?.kind === "text" ? tab : undefined;
}

/**
 * Puts a text into a tab and saves it. A tab that could not be saved gets its former text back. One whose file somebody
 * else has changed is not saved: which text is to stay is for the author to decide.
 */
export async function writeThroughTab(files: TextFiles, tab: FileTab, text: string): Promise<boolean> {
  const { id, path, content, savedContent, externalState } = tab;
  const { get } = files;
  get().updateFileContent(path, text);
  if (externalState || (await get().saveFile(path))) return true;
  const now = get().openFiles.find((open) => open.id === id);
  if (!now) return (await readText(files, path)) === text;
  // The save also counts as refused when the author has typed on meanwhile.
  if (now.externalState || now.savedContent !== savedContent || savedContent === text) return true;
  if (now.content === text) get().updateFileContent(path, content);
  // The copy that was laid beside the file would come back at the next start.
  await get().keepUnsavedCopies();
  return false;
}
