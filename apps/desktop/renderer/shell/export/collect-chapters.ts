import type { BrimelDesktop } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppState } from "../../store/app-store";
import type { SectionRecord } from "../../store/chapter-files/chapter-record";
import { flushPendingEditorContent } from "../../store/file-tabs/editor-flush";
import { isUnsaved } from "../../store/file-tabs/file-tab";
import { normalizePath } from "../../store/project/project-paths";
import type { ManuscriptChapter } from "./markdown-manuscript";

/** One request after another would take most of the export's time. */
const CHAPTERS_AT_ONCE = 20;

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

  async function read({ contentFile: file, wordCount }: SectionRecord): Promise<string> {
    const path = `${folder}/${file}`;
    const text = typed.get(path) ?? (await desktop.readFile(path));
    if (typeof text === "string") return text.replaceAll("\r\n", "\n");
    // The file of a chapter that has not been written yet is missing; any other one has to be in the book, also when its
    // file has gone since the window read the folder.
    if (!wordCount && !(await desktop.pathExists(path))) return "";
    throw new Error(translate(resolvedLocale, "settingPage.docs.openFailed", { name: file }));
  }

  const chapters: ManuscriptChapter[] = [];
  const waiting = inOrder(novelChapters);
  while (waiting.length > 0) {
    const next = waiting.splice(0, CHAPTERS_AT_ONCE).map(async ({ title, sections }) => {
      const texts = await Promise.all(inOrder(sections).map(read));
      return { title, body: texts.filter((text) => text !== "").join("\n\n") };
    });
    chapters.push(...(await Promise.all(next)));
  }
  return chapters;
}
