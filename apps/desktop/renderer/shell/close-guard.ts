import { errorMessage } from "@tessary/shared-contracts";
import { translate } from "../locales/translate";
import type { AppStore } from "../store/app-store";
import type { GetState } from "../store/create-slice";
import { isUnsaved } from "../store/file-tabs/file-tab";
import { baseName } from "../store/project/project-paths";
import { forgetRefusedSaves, isSaveUnderWay, whenSavesAnswered } from "../store/saves-under-way";
import { useToastStore } from "../store/toasts";
import { requestConfirm } from "./dialogs/request-confirm";

/** Rounds of saving. Another one follows when something was typed during the last. */
const MAX_ROUNDS = 3;

/**
 * The window stays open until this page agrees to its closing, and it agrees once everything typed is saved or the
 * author accepts the loss. That holds apart from anything drawn: a page whose drawing has failed can still be closed.
 */
export function installCloseGuard({ getState, desktop }: Pick<AppStore, "getState" | "desktop">): void {
  let isAnswering = false;
  desktop.onBeforeClose(async () => {
    // One answer serves everybody who asks meanwhile.
    if (isAnswering) return;
    isAnswering = true;
    try {
      if (await mayClose(getState)) desktop.confirmClose();
      else desktop.declineClose();
    } finally {
      isAnswering = false;
    }
  });
}

async function mayClose(getState: GetState): Promise<boolean> {
  const unsaved = await saveAll(getState).catch((error) => [unsavedProject(getState, error)]);
  if (unsaved.length === 0) return true;
  const names = unsaved.join(", ");
  const { resolvedLocale } = getState();
  const acceptsLoss = await requestConfirm({
    title: translate(resolvedLocale, "topbar.saveFailed"),
    message: translate(resolvedLocale, "fileEditor.saveFailedOnClose", { names }),
    variant: "danger",
  });
  if (acceptsLoss) return true;
  useToastStore.getState().showToast(translate(resolvedLocale, "fileEditor.saveFailedToast", { names }), "error");
  return false;
}

/** Names what could not be saved: files, the project for its details, fields of the story. */
async function saveAll(getState: GetState): Promise<string[]> {
  forgetRefusedSaves();
  await sendRefusedFieldsAgain(getState);
  let unsaved: string[] = [];
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const { currentProject, creativeFields } = getState();
    const others = await saveOnce(getState);
    // Asking also takes over what the editors still hold.
    getState().hasDirtyFiles();
    const now = getState();
    unsaved = [...now.openFiles.filter(isUnsaved).map(({ path }) => baseName(path)), ...others];
    const isQuiet = now.currentProject === currentProject && now.creativeFields === creativeFields && !isSaveUnderWay();
    if (unsaved.length === 0 && isQuiet) return [];
  }
  return unsaved;
}

/** What was refused on a full disk may have room by now, and nothing else would send it again. */
async function sendRefusedFieldsAgain(getState: GetState): Promise<void> {
  const { whenFieldsSaved, updateField, creativeFields } = getState();
  for (const field of await whenFieldsSaved()) updateField(field, creativeFields[field]);
}

async function saveOnce(getState: GetState): Promise<string[]> {
  const { flushDirty, saveProject, whenFieldsSaved, resolvedLocale } = getState();
  const unsaved: string[] = [];
  try {
    const { failed, error, fields } = await flushDirty();
    // Fields are named below, with those that were refused for another reason.
    if (error !== undefined && !fields) throw new Error(error);
    // The flush ends at files that fail, before it comes to the project's details.
    if (failed.length > 0) await saveProject();
  } catch (error) {
    unsaved.push(unsavedProject(getState, error));
  }
  const refused = (await whenFieldsSaved()).map((field) => translate(resolvedLocale, `creative.tabs.${field}`));
  return [...unsaved, ...refused, ...(await whenSavesAnswered())];
}

function unsavedProject(getState: GetState, error: unknown): string {
  console.warn("[close-guard] not everything was saved:", errorMessage(error));
  return getState().currentProject?.name ?? "";
}
