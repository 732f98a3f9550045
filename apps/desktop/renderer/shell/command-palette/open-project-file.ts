import { translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { readTabText } from "../../store/file-tabs/read-tabs";
import { baseName } from "../../store/project/project-paths";
import { stillOpen } from "../../store/project/still-open";
import { type ToastLevel, useToastStore } from "../../store/toasts";

const PICTURE = /\.(png|jpe?g|gif|webp|bmp|svg|ico)$/i;
/** Films and archives may be larger than the page can hold, and none of these reads as text. */
const NEVER_TEXT =
  /\.(mp4|m4v|mov|mkv|webm|avi|mp3|m4a|wav|flac|ogg|aac|zip|rar|7z|gz|tar|epub|mobi|azw3|doc|xlsx?|pptx?|ttf|otf|woff2?|exe|dll|dmg|iso|sqlite|db)$/i;

/** Opens a file of the project in a tab of its kind. `path` is the full one, with "/". */
export async function openProjectFile(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  path: string,
): Promise<void> {
  const name = baseName(path);
  const isStillOpen = stillOpen(getState);
  const tell = (level: ToastLevel, key: string) =>
    useToastStore.getState().showToast(translate(getState().resolvedLocale, key, { name }), level);

  if (getState().openFiles.some((tab) => tab.path === path)) {
    getState().openFile(path, name, "");
  } else if (/\.pdf$/i.test(name)) {
    tell("info", "projectTree.pdfNoPreview");
  } else if (PICTURE.test(name)) {
    const bytes = await desktop.readFileBinary(path).catch(() => null);
    const dataUrl = bytes ? `data:${bytes.mimeType};base64,${bytes.base64}` : undefined;
    if (isStillOpen()) getState().openFile(path, name, "", { kind: "image", dataUrl });
  } else {
    const kind = /\.docx$/i.test(name) ? "docx" : "text";
    const content = await contentOf(kind);
    if (!isStillOpen()) return;
    // An empty tab in its place would be saved over the file.
    if (content === null) tell("error", "settingPage.docs.openFailed");
    else getState().openFile(path, name, content, { kind });
  }

  async function contentOf(kind: "docx" | "text"): Promise<string | null> {
    if (NEVER_TEXT.test(name)) return null;
    return kind === "docx" ? desktop.docxToHtml(path).catch(() => null) : readTabText(desktop, path);
  }
}
