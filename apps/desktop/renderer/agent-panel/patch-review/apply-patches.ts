/*
 * Applies the chosen patches through the store and ties a notice to the outcome of the save.
 * `applySelected` takes what it needs of the old state first, then applies, then hangs one notice
 * on the save of the outline and one on that of the scene graph. The notices read the store again
 * when they run, so they tell the saved version and not the one from before.
 */
import type { PatchField } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { savesOf } from "../../store/creative-fields/pending-patches";
import { stillOpen } from "../../store/project/still-open";
import { useToastStore } from "../../store/toasts";
import { diffOutline, firstAddedPhaseId } from "./outline-diff";

const APPLIED_TOAST_MS = 6000;

/**
 * Writes what the author has selected in a conversation. A new outline or scene graph is announced once it is on disk,
 * with the way to the page that shows it; failures are told by the store.
 */
export function applySelected(store: AppStore, sessionId: string, excluded: readonly PatchField[]): void {
  // The fields have to be read before the patches are applied: `showOutlineNotice` compares this
  // old outline with the new one, and two equal outlines would give no counts and no volume to
  // lead to.
  const { creativeFields, applySelectedPatches } = store.getState();
  // Bound to the state at the start but asked only after the save, which may end much later; if it
  // then answers false, no notice appears.
  const isStillOpen = stillOpen(store.getState);
  const applied = applySelectedPatches(sessionId, excluded);
  if (!applied) return;
  const onceSaved = (field: PatchField, announce: () => void) => {
    // A field that was not applied has nothing to announce, and neither has one that was deleted.
    if (!applied.patches.some((patch) => patch.field === field && patch.action !== "delete")) return;
    // Without a save for the field nothing happens, and a save that resolves to false stays silent
    // here.
    void savesOf(applied)
      .get(field)
      ?.then((isSaved) => isSaved && isStillOpen() && announce());
  };
  onceSaved("outline", () => showOutlineNotice(store, creativeFields.outline));
  onceSaved("scene_graph", () => showSceneGraphNotice(store));
}

function showOutlineNotice(store: AppStore, before: unknown): void {
  // Read after the save, so that `fieldMetadata` and `creativeFields` are those the store holds by
  // now.
  const { resolvedLocale, creativeFields, fieldMetadata, setOutlineFocusTarget, setActivePage } = store.getState();
  const { addedPhases, addedTurningPoints } = diffOutline(before, creativeFields.outline).stats;
  const phaseId = firstAddedPhaseId(before, creativeFields.outline);
  const version = fieldMetadata.outline?.version ?? 0;
  // Parts whose count is zero become false and are filtered out before joining. With version 3,
  // one new volume and no new turning point, the text has two parts: the version and "+1".
  const message = [
    translate(resolvedLocale, "agent.patchAppliedOutline", { version }),
    addedPhases > 0 && translate(resolvedLocale, "agent.patchStatsPhases", { count: addedPhases }),
    addedTurningPoints > 0 && translate(resolvedLocale, "agent.patchStatsTurningPoints", { count: addedTurningPoints }),
  ];
  useToastStore.getState().showToast(message.filter(Boolean).join(" · "), "success", APPLIED_TOAST_MS, {
    label: translate(resolvedLocale, "agent.patchGoToOutline"),
    onClick() {
      // An outline without a new volume still has a page to open, so the button then leads to its
      // core section.
      setOutlineFocusTarget(phaseId === undefined ? { section: "core" } : { section: "phase", id: phaseId });
      setActivePage("outline");
    },
  });
}

function showSceneGraphNotice(store: AppStore): void {
  const { resolvedLocale, setActivePage } = store.getState();
  const message = translate(resolvedLocale, "agent.patchAppliedSceneGraph");
  useToastStore.getState().showToast(message, "success", APPLIED_TOAST_MS, {
    label: translate(resolvedLocale, "agent.patchGoToStructure"),
    onClick: () => setActivePage("structure"),
  });
}
