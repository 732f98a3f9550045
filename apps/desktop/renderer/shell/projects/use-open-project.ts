import { errorMessage } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { openProjectFlow } from "./open-project-flow";

/** Lets the author pick a folder and opens it in this window. What goes wrong is said in a toast. */
export async function pickProject(): Promise<void> {
  try {
    await openProjectFlow(useAppStore);
  } catch (error) {
    console.warn("[openProject] the picked folder could not be opened:", errorMessage(error));
    const { resolvedLocale } = useAppStore.getState();
    useToastStore.getState().showToast(translate(resolvedLocale, "projects.operationFailed"), "error");
  }
}

export const useOpenProject = (): (() => Promise<void>) => pickProject;
