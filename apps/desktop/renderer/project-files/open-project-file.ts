import type { AppState, AppStore } from "../store/app-store";
import type { FileReveal } from "../store/file-tabs/file-tab";
import type { OpenFileOptions } from "../store/file-tabs/file-tabs-slice";
import { readTabText } from "../store/file-tabs/read-tabs";
import { baseName } from "../store/project/project-paths";
import { stillOpen } from "../store/project/still-open";
import { tellAuthor } from "../store/tell-author";
import { getFileExtension, isDocxFileName, isImageFileName } from "./file-kinds";

let lastRequest = 0;

/**
 * Opens a file of the project in a tab of its kind, at the place `reveal`. `path` is the full one, with "/". A tab that is
 * open already keeps its text. The author can type at once, unless they have turned to something else meanwhile: then they
 * are typing there.
 */
export async function openProjectFile(
  app: Pick<AppStore, "getState" | "desktop">,
  path: string,
  reveal?: FileReveal,
): Promise<void> {
  const { getState, desktop } = app;
  const name = baseName(path);
  const isStillOpen = stillOpen(getState);
  const request = ++lastRequest;
  const place = placeOf(getState());
  const show = (content: string, options: OpenFileOptions) => {
    const inBackground = request !== lastRequest || placeOf(getState()) !== place;
    getState().openFile(path, name, content, { ...options, inBackground });
    getState().requestKeyboard(path);
  };

  if (getState().openFiles.some((tab) => tab.path === path)) {
    show("", { reveal });
  } else if (getFileExtension(name) === "pdf") {
    tellAuthor(app, "info", "projectTree.pdfNoPreview");
  } else if (isImageFileName(name)) {
    const bytes = await desktop.readFileBinary(path).catch(() => null);
    const dataUrl = bytes ? `data:${bytes.mimeType};base64,${bytes.base64}` : undefined;
    if (isStillOpen()) show("", { kind: "image", dataUrl });
  } else if (isDocxFileName(name)) {
    show("", { kind: "docx", isOnItsWay: true });
    if ((await getState().loadWordPreview(path)) || !isStillOpen()) return;
    getState().closeFile(path);
    tellAuthor(app, "error", "settingPage.docs.openFailed", { name });
  } else {
    const content = await readTabText(desktop, path);
    if (!isStillOpen()) return;
    // An empty tab in its place would be saved over the file.
    if (content === null) tellAuthor(app, "error", "settingPage.docs.openFailed", { name });
    else show(content, { reveal });
  }
}

const placeOf = ({ mainView, activePage, activeFilePath }: AppState) =>
  [mainView, activePage, activeFilePath].join("\n");
