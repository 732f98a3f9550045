import { translate } from "../locales/translate";
import { saveOpenTexts } from "../store/file-tabs/save-open-texts";
import { useAppStore } from "../store/use-app-store";
import { isDerivedText } from "./open-derived-text";

/** Before work that reads the texts of materials from the disk. Fails with a text for the author. */
export async function saveDerivedTexts(): Promise<void> {
  const unsaved = await saveOpenTexts(useAppStore.getState, isDerivedText);
  if (unsaved === undefined) return;
  const { resolvedLocale } = useAppStore.getState();
  throw new Error(translate(resolvedLocale, "fileEditor.saveFailedToast", { names: unsaved }));
}
