import { errorMessage, type RedactedModelConfig } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppState } from "../../store/app-store";
import { useToastStore } from "../../store/toasts";

/**
 * Saves a change of the model configuration as the window holds it now. A refusal is told to the author, and the window
 * goes back to what is stored. Answers whether it was saved.
 */
export async function saveModelConfiguration(
  getState: () => Pick<AppState, "modelConfig" | "setModelConfig" | "appendOutputEntry" | "resolvedLocale">,
  change: (held: RedactedModelConfig) => RedactedModelConfig,
): Promise<boolean> {
  // Whatever is saved by hand is no preset any more.
  const { activePreset: _, ...configuration } = change(getState().modelConfig);
  try {
    await getState().setModelConfig(configuration);
    return true;
  } catch (error) {
    const { appendOutputEntry, resolvedLocale } = getState();
    const detail = errorMessage(error);
    appendOutputEntry({ scope: "model", level: "error", message: "Model config save rejected", detail });
    useToastStore.getState().showToast(translate(resolvedLocale, "settings.modelSaveRejected"), "error");
    return false;
  }
}
