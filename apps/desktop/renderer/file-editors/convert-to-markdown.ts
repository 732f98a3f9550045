import { errorMessage } from "@tessary/shared-contracts";
import { translate } from "../locales/translate";
import type { AppStore } from "../store/app-store";
import { baseName, normalizePath } from "../store/project/project-paths";
import { stillOpen } from "../store/project/still-open";
import { useToastStore } from "../store/toasts";

/** Writes a Word document's text beside it as Markdown and opens that. Without a project nothing happens. */
export async function convertToMarkdown(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  path: string,
): Promise<void> {
  const project = getState().currentProject?.path;
  if (!project) return;
  const isStillOpen = stillOpen(getState);
  const say = (key: string, level: "success" | "error", name = "") =>
    useToastStore.getState().showToast(translate(getState().resolvedLocale, key, { name }), level);
  try {
    const written = await desktop.docxToMarkdown(path, project);
    if (!isStillOpen()) return;
    if (!written) {
      say("fileEditor.docxConvertFailed", "error");
      return;
    }
    const text = (await desktop.readFile(written)) ?? "";
    if (!isStillOpen()) return;
    const name = baseName(written);
    getState().openFile(normalizePath(written), name, text, { kind: "text" });
    getState()
      .refreshWordCount()
      .catch((error) => console.warn("[file-editors] the words were not counted:", errorMessage(error)));
    say("fileEditor.docxConverted", "success", name);
  } catch (error) {
    console.warn(`[file-editors] "${path}" was not converted:`, errorMessage(error));
    if (isStillOpen()) say("fileEditor.docxConvertFailed", "error");
  }
}
