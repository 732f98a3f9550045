import type { BrimelDesktop } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppState } from "../../store/app-store";
import { flushPendingEditorContent } from "../../store/file-tabs/editor-flush";
import { isUnsaved } from "../../store/file-tabs/file-tab";
import { normalizePath } from "../../store/project/project-paths";
import type { ManuscriptChapter } from "./markdown-manuscript";

const inOrder = <Item extends { sortOrder: number }>(items: readonly Item[]) =>
  items.toSorted((a, b) => a.sortOrder - b.sortOrder);

/** The chapters as the author sees them: what is typed in a tab and not saved yet is part of the manuscript. */
export async function collectChapters(
  getState: () => AppState,
  desktop: Pick<BrimelDesktop, "readFile" | "pathExists">,
): Promise<ManuscriptChapter[]> {
  flushPendingEditorContent();
  const { currentProject, novelChapters, openFiles, resolvedLocale } = getState();
  if (!currentProject?.path) return [];
  const folder = normalizePath(currentProject.path);
  const typed = new Map(openFiles.filter(isUnsaved).map(({ path, content }) => [path, content]));

  async function read(file: string): Promise<string> {
    const path = `${folder}/${file}`;
    const text = typed.get(path) ?? (await desktop.readFile(path));
    if (typeof text === "string") return text.replaceAll("\r\n", "\n");
    // The file of a chapter that has not been written yet is missing; any other one has to be in the book.
    if (!(await desktop.pathExists(path))) return "";
    throw new Error(translate(resolvedLocale, "settingPage.docs.openFailed", { name: file }));
  }

  const chapters: ManuscriptChapter[] = [];
  for (const { title, sections } of inOrder(novelChapters)) {
    const texts: string[] = [];
    for (const { contentFile } of inOrder(sections)) texts.push(await read(contentFile));
    chapters.push({ title, body: texts.filter((text) => text !== "").join("\n\n") });
  }
  return chapters;
}
