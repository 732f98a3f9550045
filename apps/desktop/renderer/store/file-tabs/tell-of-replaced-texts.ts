import { translate } from "../../locales/translate";
import type { AppStore } from "../app-store";
import { baseName } from "../project/project-paths";
import { useToastStore } from "../toasts";

const MOST_NAMES = 5;
/** It is told at the opening of the project, when the author looks at much else. */
const SHOWN_MS = 60_000;

/** A backup that was put in the place of the project lacks what the author wrote since. */
export async function tellOfReplacedTexts(
  { getState, desktop }: Pick<AppStore, "getState" | "desktop">,
  projectPath: string,
): Promise<void> {
  const files = await desktop.takeReplacedTexts(projectPath);
  if (files.length === 0) return;
  const { resolvedLocale } = getState();
  const names = files.slice(0, MOST_NAMES).map((file) => baseName(file));
  const listed = names.join(translate(resolvedLocale, "common.listSeparator"));
  const text = translate(resolvedLocale, "fileEditor.replacedMeanwhile", {
    names: files.length > MOST_NAMES ? `${listed}…` : listed,
  });
  useToastStore.getState().showToast(text, "warning", SHOWN_MS);
}
