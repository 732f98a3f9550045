import { errorMessage } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppState, AppStore } from "../../store/app-store";
import type { ChapterRecord, SectionRecord } from "../../store/chapter-files/chapter-record";
import { normalizePath } from "../../store/project/project-paths";
import { stillOpen } from "../../store/project/still-open";
import { useToastStore } from "../../store/toasts";
import { saveFailure, showSaveFailure, unsavedFiles } from "../save-failure";

type SavingStore = Pick<AppStore, "getState">;

/** Saves all files and details of the open project and counts its words, because the author asked for it. */
export async function saveEverything({ getState }: SavingStore): Promise<void> {
  if (!getState().currentProject?.path) return;
  const isStillOpen = stillOpen(getState);
  getState().setSaveStatus("saving");
  try {
    const { failed } = await getState().saveAllOpenFiles();
    if (failed.length > 0) throw new Error(unsavedFiles({ getState }, failed));
    if (isStillOpen()) await getState().saveProject();
    if (isStillOpen()) countOpenSections(getState());
    if (isStillOpen()) await getState().refreshWordCount();
  } catch (error) {
    if (isStillOpen()) {
      getState().setSaveStatus("error");
      showSaveFailure({ getState }, errorMessage(error));
      return;
    }
  }
  if (!isStillOpen()) {
    // Overtaken by a switch, which saves on its own: the next project must not show this save for ever.
    if (getState().saveStatus === "saving") getState().setSaveStatus("idle");
    return;
  }
  getState().setLastSavedAt(Date.now());
  getState().setSaveStatus("saved");
  useToastStore.getState().showToast(translate(getState().resolvedLocale, "topbar.saved"), "info");
}

/** Saves what is unsaved and goes back to the projects. */
export async function closeProject({ getState }: SavingStore): Promise<void> {
  const result = await getState().closeProject();
  const failure = saveFailure({ getState }, result);
  if (result.closed || failure === undefined) return;
  getState().setSaveStatus("error");
  showSaveFailure({ getState }, failure);
}

function countOpenSections({ currentProject, novelChapters, openFiles, setNovelChapters }: AppState): void {
  if (!currentProject || novelChapters.length === 0) return;
  setNovelChapters(withCountedSections(novelChapters, currentProject.path, openFiles));
}

/** The words of a section that is open in a tab are those of the tab. */
export function withCountedSections(
  chapters: readonly ChapterRecord[],
  projectPath: string,
  openFiles: readonly { path: string; content: string }[],
): ChapterRecord[] {
  const contents = new Map(openFiles.map(({ path, content }) => [normalizePath(path), content]));
  const contentOf = ({ contentFile }: SectionRecord) => contents.get(normalizePath(`${projectPath}/${contentFile}`));
  return chapters.map((chapter) => {
    // The same record as before says at once that there is nothing to write.
    if (chapter.sections.every((section) => contentOf(section) === undefined)) return chapter;
    const sections = chapter.sections.map((section) => {
      const content = contentOf(section);
      return content === undefined ? section : { ...section, wordCount: content.replace(/\s/g, "").length };
    });
    return { ...chapter, sections };
  });
}
