import { errorMessage } from "@tessary/shared-contracts";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { operationFailure } from "./create-project";
import { openProjectFlow } from "./open-project-flow";

/** Lets the author pick a folder and opens it in this window. What goes wrong is said in a toast. */
export async function pickProject(): Promise<void> {
  try {
    await openProjectFlow(useAppStore);
  } catch (error) {
    console.warn("[openProject] the picked folder could not be opened:", errorMessage(error));
    useToastStore.getState().showToast(operationFailure(useAppStore, error), "error");
  }
}

export const useOpenProject = (): (() => Promise<void>) => pickProject;
