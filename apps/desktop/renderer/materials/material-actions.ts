/*
 * Gives the material list one object of functions for acting on a material, plus the ids of the
 * materials being worked on. The functions are built once, and those that need the store read its
 * state when they run instead of subscribing to it. Ingesting again and confirmed deletion pass
 * through the busy ids, while the other actions leave them alone. Outcomes worth telling reach the
 * author as toasts, not as return values.
 */
import type { MaterialDetail, MaterialSummary } from "@tessary/shared-contracts";
import { useMemo, useState } from "react";
import { requestDistillation } from "../craft/request-distillation";
import { translate } from "../locales/translate";
import { openDerivedText } from "../material-library/open-derived-text";
import { saveDerivedTexts } from "../material-library/save-derived-texts";
import { requestConfirm } from "../shell/dialogs/request-confirm";
import { sendAndTell } from "../shell/send-and-tell";
import { copyMaterialPath, materialRequests } from "../store/materials/material-requests";
import { stillOpen } from "../store/project/still-open";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";

type Act = (material: MaterialSummary) => void;

/** What can be done with a material of the list. The functions stay the same. */
export interface MaterialActions {
  openDerived: Act;
  reveal: Act;
  toggleProvenance: Act;
  reingest: Act;
  distill: Act;
  remove: Act;
  openCraft: Act;
}

export function useMaterialActions(): { actions: MaterialActions; busyIds: readonly string[] } {
  const [busyIds, setBusyIds] = useState<readonly string[]>([]);
  const actions = useMemo((): MaterialActions => {
    const whileBusy = async ({ materialId }: MaterialSummary, work: () => Promise<void>) => {
      // The updater form is needed because the actions are built only once: a busyIds read here
      // would be the empty list of the first render. It also keeps work on several materials
      // apart, so starting b while a runs gives ["a", "b"].
      setBusyIds((ids) => [...ids, materialId]);
      await work();
      // Runs once work has resolved and takes out this id alone, leaving other materials busy.
      setBusyIds((ids) => ids.filter((id) => id !== materialId));
    };
    return {
      openDerived: (material) => void openDerived(material),
      reveal: (material) => void reveal(material),
      toggleProvenance,
      reingest: (material) => void whileBusy(material, () => reingest(material)),
      distill: ({ materialId }) => void requestDistillation([materialId], "craft.distill.queuedToast"),
      async remove(material) {
        // The row becomes busy only after the author has confirmed, so a dismissed dialog never
        // marks it. The inner remove is the module's function, not this method, since a method's
        // name is not in scope in its own body.
        if (await isDeletionMeant(material)) await whileBusy(material, () => remove(material));
      },
      openCraft,
    };
  }, []);
  return { actions, busyIds };
}

async function openDerived({ materialId }: MaterialSummary) {
  const opening = await openDerivedText(useAppStore, materialId);
  // These three outcomes are told to the author; any other passes without a toast.
  if (opening.outcome === "missing") tellAuthor(useAppStore, "warning", "materials.toast.derivedMissing");
  if (opening.outcome === "failed") tellAuthor(useAppStore, "error", "materials.toast.openDerivedFailed");
  if (opening.outcome === "copied") tellAuthor(useAppStore, "info", "materials.toast.pathCopied", opening);
}

async function reveal({ materialId, scope }: MaterialSummary) {
  // Taken before the request and asked after it, so that a reply arriving too late is dropped
  // without opening a folder or showing a toast.
  const isStillOpen = stillOpen(useAppStore.getState);
  const { getMaterialDetail, revealInFolder } = materialRequests(useAppStore.desktop);
  // A failed request becomes null and so ends in the same warning as a material that has neither
  // path.
  const detail = await getMaterialDetail(materialId).catch((): MaterialDetail | null => null);
  if (!isStillOpen()) return;
  // The source file comes first, the derived text second. With || an empty source path also falls
  // through to the derived one, which ?? would not allow.
  const path = detail?.sourceAbsPath || detail?.derivedAbsPath;
  if (!path) tellAuthor(useAppStore, "warning", "materials.toast.derivedMissing");
  else if (scope === "project" && useAppStore.getState().currentProject) revealInFolder(path);
  // The folder of the library lies where the window may not look.
  else if (await copyMaterialPath(path)) tellAuthor(useAppStore, "info", "materials.toast.pathCopied", { path });
}

function toggleProvenance({ materialId }: MaterialSummary) {
  const { materialDetailId, clearMaterialDetail, loadMaterialDetail } = useAppStore.getState();
  // A second press on the material whose detail is open closes it; a press on another one loads
  // that instead.
  if (materialDetailId === materialId) clearMaterialDetail();
  else void loadMaterialDetail(materialId);
}

async function reingest({ materialId, name }: MaterialSummary) {
  const reply = await sendAndTell(async () => {
    // Saving comes first and is awaited, so if it rejects no new ingestion is asked for. It stands
    // inside the callback so that sendAndTell covers both steps.
    await saveDerivedTexts();
    return useAppStore.getState().reingestMaterialById(materialId);
  }, "materials.toast.reingestFailed");
  if (reply) tellAuthor(useAppStore, "success", "materials.toast.reingested", { name });
}

function isDeletionMeant({ name }: MaterialSummary): Promise<boolean> {
  // Read when the question is asked, since this runs outside a component and cannot use a hook.
  const { resolvedLocale } = useAppStore.getState();
  return requestConfirm({
    title: translate(resolvedLocale, "materials.action.deleteConfirmTitle"),
    message: translate(resolvedLocale, "materials.action.deleteConfirmMessage", { name }),
    confirmLabel: translate(resolvedLocale, "materials.action.deleteConfirmLabel"),
    variant: "danger",
  });
}

async function remove({ materialId, name }: MaterialSummary) {
  const { deleteMaterialById } = useAppStore.getState();
  const reply = await sendAndTell(() => deleteMaterialById(materialId), "materials.toast.deleteFailed");
  if (reply) tellAuthor(useAppStore, "success", "materials.toast.deleted", { name });
}

function openCraft({ materialId }: MaterialSummary) {
  const { openCraftForMaterial, setActivePage } = useAppStore.getState();
  // The material is handed over before the page changes, so the craft page does not come up ahead
  // of it.
  openCraftForMaterial(materialId);
  setActivePage("craft");
}
