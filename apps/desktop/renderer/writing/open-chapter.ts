import { errorMessage, isFilledText } from "@tessary/shared-contracts";
import { translate } from "../locales/translate";
import type { AppStore } from "../store/app-store";
import type { ChapterRecord } from "../store/chapter-files/chapter-record";
import type { FileReveal } from "../store/file-tabs/file-tab";
import { baseName, normalizePath } from "../store/project/project-paths";
import { stillOpen } from "../store/project/still-open";
import { tellAuthor } from "../store/tell-author";
import { useToastStore } from "../store/toasts";
import { useAppStore } from "../store/use-app-store";

const NOTICE_MS = 4000;

/** Opens the manuscript of a chapter, or the last one where it ends. An open tab keeps its text and its place. */
export const openWriting = (chapter?: ChapterRecord): Promise<void> => openChapter(useAppStore, chapter);

export async function openChapter(app: Pick<AppStore, "getState" | "desktop">, chapter?: ChapterRecord): Promise<void> {
  const { currentProject, novelChapters, openFile, openFiles, setActivePage, requestKeyboard, resolvedLocale } =
    app.getState();
  const target = chapter ?? novelChapters.reduce<ChapterRecord | undefined>(later, undefined);
  const { contentFile: file, wordCount = 0 } = target?.sections[0] ?? {};
  if (!currentProject?.path || !isFilledText(file)) {
    const text = translate(resolvedLocale, "nav.writingNoChapters");
    useToastStore.getState().showToast(text, "info", NOTICE_MS);
    setActivePage("outline");
    return;
  }
  const path = `${normalizePath(currentProject.path)}/${file}`;
  const isStillOpen = stillOpen(app.getState);
  const isInTab = openFiles.some((tab) => tab.path === path);
  const text = isInTab ? "" : await readManuscript(app, path, wordCount > 0);
  if (!isStillOpen()) return;
  if (text === undefined) setActivePage("outline");
  else if (text === null) tellAuthor(app, "error", "settingPage.docs.openFailed", { name: baseName(file) });
  else {
    openFile(path, baseName(file), text, { reveal: chapter || isInTab ? undefined : endOf(text) });
    requestKeyboard(path);
  }
}

function endOf(text: string): FileReveal {
  const lines = text.trimEnd().split("\n");
  return { line: lines.length, column: (lines.at(-1)?.length ?? 0) + 1 };
}

const later = (last: ChapterRecord | undefined, chapter: ChapterRecord) =>
  last && last.sortOrder > chapter.sortOrder ? last : chapter;

/**
 * A chapter that has no file yet is empty. One that cannot be read is not: an empty tab would be saved over it. Null: it had
 * words, and another program has taken its file away, which the list has not heard of yet.
 */
async function readManuscript(
  { desktop }: Pick<AppStore, "desktop">,
  path: string,
  hadWords: boolean,
): Promise<string | null | undefined> {
  try {
    const text = await desktop.readFile(path);
    if (text !== null) return text;
    if (await desktop.pathExists(path)) return undefined;
    return hadWords ? null : "";
  } catch (error) {
    console.warn(`[writing] "${path}" could not be read:`, errorMessage(error));
    return undefined;
  }
}
