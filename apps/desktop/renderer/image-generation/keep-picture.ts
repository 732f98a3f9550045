/*
 * Carries out what can be done with a generated picture: taking it into the project's assets,
 * copying its prompt, or deleting its file. Results are reported through the page's log and
 * written to the gallery store. The two functions that touch project files fix the project's path
 * first and check after a wait that it is still open before they change any store. They also share
 * `savedRelativePath`: once it is set, adding skips the move and deleting does nothing.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { ASSETS_DIR } from "../asset-library/asset-list";
import { requestConfirm } from "../shell/dialogs/request-confirm";
import { TOOL_EVENT } from "../shell/tool-events/handle-tool-event";
import { baseName, normalizePath } from "../store/project/project-paths";
import { stillOpen } from "../store/project/still-open";
import { type ImagePage, logImageEntry, textOf } from "./image-page";
import { type GalleryImage, wordsOfImageName } from "./picture-files";

const CARD_NAME_CHARACTERS = 48;

/** Takes a picture over into the project: its file moves to the asset library, and a setting card names it. */
export async function addToAssets(page: ImagePage, image: GalleryImage): Promise<void> {
  const { app, gallery } = page;
  const projectPath = app.getState().currentProject?.path;
  if (!projectPath) return;
  const isStillOpen = stillOpen(app.getState);
  let path = image.savedRelativePath;
  // A picture that has moved before skips this, so a repeated call only adds the card.
  if (!path) {
    path = `${ASSETS_DIR}/${baseName(image.tempRelativePath)}`;
    try {
      const fullPath = await app.desktop.moveProjectFile(projectPath, image.tempRelativePath, path);
      if (!isStillOpen()) return;
      // Set before the card is written: if the card is refused, the next call must not move the
      // file again.
      gallery.getState().change(image.id, { savedRelativePath: path, tempFullPath: normalizePath(fullPath) });
    } catch (error) {
      console.warn(`[image-generation] "${image.tempRelativePath}" was not moved:`, errorMessage(error));
      return;
    }
    logImageEntry(page, "success", `Moved generated image to ${ASSETS_DIR}`, path);
  }

  // Read after the move, not before: the whole list is written back below, and cards added during
  // the wait would be lost.
  const { creativeFields, updateField } = app.getState();
  const cards = Array.isArray(creativeFields.asset_cards) ? creativeFields.asset_cards : [];
  const shows = wordsOfImageName(image.prompt);
  // The name is cut by code points, so an emoji at the 48th place is not split in half.
  const card = {
    id: `image_${Date.now()}`,
    type: "visual_motif",
    name: [...shows].slice(0, CARD_NAME_CHARACTERS).join("") || textOf(page, "imageGen.generatedImage"),
    summary: shows,
    tags: ["generated"],
    relationships: [],
    sourceRefs: [path],
    status: "active",
  };
  const hasCard = updateField("asset_cards", [...cards, card]);
  // A refused card leaves the picture open for another try.
  if (hasCard) gallery.getState().change(image.id, { assetAdded: true });
  window.dispatchEvent(new CustomEvent(TOOL_EVENT, { detail: { type: "image:created", path } }));
}

export async function copyPrompt(page: ImagePage, { prompt }: GalleryImage): Promise<void> {
  try {
    await navigator.clipboard.writeText(prompt);
    logImageEntry(page, "success", textOf(page, "imageGen.copied"), prompt);
  } catch (error) {
    logImageEntry(page, "error", textOf(page, "imageGen.copyFailed"), errorMessage(error));
  }
}

/** Only what still lies in the generation folder: a picture of the library is deleted there. */
export async function deletePicture(page: ImagePage, image: GalleryImage): Promise<void> {
  const { app, gallery } = page;
  const projectPath = app.getState().currentProject?.path;
  if (!projectPath || image.savedRelativePath) return;
  // Taken before the question, which can stay open for any length of time.
  const isStillOpen = stillOpen(app.getState);
  const isSure = await requestConfirm({
    title: textOf(page, "imageGen.deleteTitle"),
    message: textOf(page, "imageGen.deleteConfirm"),
    confirmLabel: textOf(page, "common.delete"),
    variant: "danger",
  });
  if (!isSure || !isStillOpen()) return;
  const fail = (detail: string) => logImageEntry(page, "error", textOf(page, "imageGen.deleteFailed"), detail);
  try {
    const isGone = await app.desktop.deleteProjectFile(projectPath, image.tempRelativePath);
    if (!isStillOpen()) return;
    // A plain false has no reason to show, and the picture stays in the gallery.
    if (!isGone) {
      fail("");
      return;
    }
    gallery.getState().remove(image.id);
    logImageEntry(page, "success", "Deleted generated image", image.tempRelativePath);
  } catch (error) {
    fail(errorMessage(error));
  }
}
