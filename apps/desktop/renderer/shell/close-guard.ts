import { type CreativeFieldKey, errorMessage } from "@tessary/shared-contracts";
import { type Lookup, translate } from "../locales/translate";
import type { AppStore } from "../store/app-store";
import type { GetState } from "../store/create-slice";
import { type FileTab, isUnsaved } from "../store/file-tabs/file-tab";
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
  const { files, others } = await saveAll(getState).catch((error) => ({
    files: [],
    others: [unsavedProject(getState, error)],
  }));
  if (files.length + others.length === 0) return true;
  const kept = await getState().keepUnsavedCopies();
  const namesOf = (tabs: readonly FileTab[]) => tabs.map(({ path }) => baseName(path));
  const { resolvedLocale, keptFields } = getState();
  const fields = (await keptFields()).map((field) => fieldName(field, resolvedLocale));
  const isLost = (name: string) => !fields.includes(name);
  const lost = [...namesOf(files.filter(({ path }) => !kept.has(path))), ...others.filter(isLost)].join(", ");
  const comingBack = [...namesOf(files.filter(({ path }) => kept.has(path))), ...fields].join(", ");
  const t: Lookup = (key, values) => translate(resolvedLocale, key, values);
  const closes = await requestConfirm({
    title: t(lost ? "topbar.saveFailed" : "fileEditor.keptOnCloseTitle"),
    message: [
      ...(comingBack ? [t("fileEditor.keptOnClose", { names: comingBack })] : []),
      lost ? t("fileEditor.saveFailedOnClose", { names: lost }) : t("fileEditor.closeAnyway"),
    ].join("\n"),
    confirmLabel: t("fileEditor.close"),
    variant: lost ? "danger" : undefined,
  });
  if (closes) return true;
  if (lost) useToastStore.getState().showToast(t("fileEditor.saveFailedToast", { names: lost }), "error");
  return false;
}

interface Unsaved {
  files: FileTab[];
  /** The names of the project for its details, and of fields of the story. */
  others: string[];
}

/** Answers what could not be saved. */
async function saveAll(getState: GetState): Promise<Unsaved> {
  forgetRefusedSaves();
  await sendRefusedFieldsAgain(getState);
  let unsaved: Unsaved = { files: [], others: [] };
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const { currentProject, creativeFields } = getState();
    const others = await saveOnce(getState);
    // Asking also takes over what the editors still hold.
    getState().hasDirtyFiles();
    const now = getState();
    unsaved = { files: now.openFiles.filter(isUnsaved), others };
    const isQuiet = now.currentProject === currentProject && now.creativeFields === creativeFields && !isSaveUnderWay();
    if (unsaved.files.length + others.length === 0 && isQuiet) break;
  }
  return unsaved;
}

/** What was refused on a full disk may have room by now, and nothing else would send it again. */
async function sendRefusedFieldsAgain(getState: GetState): Promise<void> {
  const { whenFieldsSaved, updateField, creativeFields } = getState();
  for (const field of await whenFieldsSaved()) updateField(field, creativeFields[field]);
}

async function saveOnce(getState: GetState): Promise<string[]> {
  const { flushDirty, saveProject, hasUnsavedDetails, whenFieldsSaved, resolvedLocale } = getState();
  const unsaved: string[] = [];
  try {
    const { failed, error, fields } = await flushDirty();
    // Fields are named below, with those that were refused for another reason.
    if (error !== undefined && !fields) throw new Error(error);
    // The flush ends at files that fail, before it comes to the project's details.
    if (failed.length > 0 && hasUnsavedDetails()) await saveProject();
  } catch (error) {
    unsaved.push(unsavedProject(getState, error));
  }
  const refused = (await whenFieldsSaved()).map((field) => fieldName(field, resolvedLocale));
  return [...unsaved, ...refused, ...(await whenSavesAnswered())];
}

const fieldName = (field: CreativeFieldKey, locale: string): string => translate(locale, `creative.tabs.${field}`);

function unsavedProject(getState: GetState, error: unknown): string {
  console.warn("[close-guard] not everything was saved:", errorMessage(error));
  return getState().currentProject?.name ?? "";
}
