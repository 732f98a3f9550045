/*
 * Takes the result of the edit dialog further in one of two ways: it is stored as a picture of its
 * own, or sent to an image model whose replies are stored as variants. Both ways read the project
 * path, the open dialog and the check from stillOpen before their first await. After the awaits
 * they ask that check again before they touch the gallery, the dialog or the log, because the
 * author may have moved on meanwhile.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { generateImage } from "../store/image-generation/generate-image";
import { paramsToRequestPayload } from "../store/image-generation/image-families";
import { baseName } from "../store/project/project-paths";
import { stillOpen } from "../store/project/still-open";
import type { ImageSlot } from "./choose-model";
import type { ImageEditResult } from "./edit/image-edit-dialog";
import {
  type ImagePage,
  logImageEntry,
  logSaved,
  showFailure,
  storePicture,
  storeReply,
  textOf,
  whileBusy,
} from "./image-page";
import { createImageName, type GalleryImage, GENERATION_IMAGE_DIR, toDataUrl } from "./picture-files";

/** Stores what the author has painted as a picture of its own, with its mask beside it. */
export async function saveEdit(page: ImagePage, edited: GalleryImage, result: ImageEditResult): Promise<void> {
  const { app, gallery } = page;
  const projectPath = app.getState().currentProject?.path;
  if (!projectPath) return;
  const isStillOpen = stillOpen(app.getState);
  // Made before the first await, so that it remembers the dialog open at this moment and not one
  // opened during the saving.
  const closeDialog = dialogOf(page);
  const { b64Json, mimeType, maskB64Json } = result;
  const now = Date.now();
  try {
    const name = createImageName(`${baseName(edited.tempRelativePath)} edited`, 0, now);
    const place = await storePicture(page, projectPath, { b64Json, mimeType }, name);
    if (maskB64Json) {
      // Named after the path that storePicture returned, not after the name asked for, so the two
      // files match even if these differ. Only the last extension goes: "a.b.png" gives
      // "a.b-mask".
      const maskName = `${baseName(place.tempRelativePath).replace(/\.[^.]*$/, "")}-mask`;
      await storePicture(page, projectPath, { b64Json: maskB64Json, mimeType: "image/png" }, maskName);
    }
    // The files are written by now; only the gallery, the dialog and the log are left alone.
    if (!isStillOpen()) return;
    const prompt = `${edited.prompt} edited`;
    const dataUrl = toDataUrl(b64Json, mimeType);
    gallery
      .getState()
      .add([{ id: `edited-${now}`, prompt, mimeType, dataUrl, ...place, assetAdded: false, source: "edited" }]);
    closeDialog();
    logImageEntry(page, "success", `Saved edited image to ${GENERATION_IMAGE_DIR}`, place.tempRelativePath);
  } catch (error) {
    // The dialog stays open with the work in it.
    if (isStillOpen()) showFailure(page, errorMessage(error));
  }
}

/** Sends the painted picture back to the model, which answers with variants of it. */
export async function generateVariants(
  page: ImagePage,
  slot: ImageSlot | undefined,
  edited: GalleryImage,
  { b64Json, mimeType, maskB64Json }: ImageEditResult,
): Promise<void> {
  const { app, gallery } = page;
  const { currentProject, imageGenPrompt, imageGenParams, imageGenFamily } = app.getState();
  if (!currentProject || !slot) return;
  const projectPath = currentProject.path;
  // Blank text counts as none: a prompt of spaces is trimmed to nothing, and the edited picture's
  // own prompt takes its place.
  const prompt = imageGenPrompt.trim() || edited.prompt.trim();
  if (!prompt) {
    logImageEntry(page, "error", textOf(page, "imageGen.generateFailed"), "Prompt is empty");
    return;
  }
  const isStillOpen = stillOpen(app.getState);
  const closeDialog = dialogOf(page);
  const { ref, key, entry } = slot;

  await whileBusy(gallery, async () => {
    logImageEntry(page, "info", "Image edit request started", `${key.name} · ${entry.alias}`);
    try {
      const { images } = await generateImage(app.desktop, {
        ref,
        prompt,
        params: paramsToRequestPayload(imageGenParams, imageGenFamily),
        image: { b64Json, mimeType },
        mask: maskB64Json ? { b64Json: maskB64Json, mimeType: "image/png" } : undefined,
      });
      // Thrown so that an answer without pictures is shown and logged by the catch below, like a
      // failed request.
      if (images.length === 0) throw new Error(textOf(page, "imageGen.missingBase64"));
      const now = Date.now();
      // The variants reach the gallery together: if storing one of them fails, none is added.
      const variants = await Promise.all(
        images.map((reply, index) => {
          // The replies share one time, so the index keeps the ids apart, as in "variant-1000-0"
          // and "variant-1000-1".
          const known = {
            id: `variant-${now}-${index}`,
            prompt,
            source: "edited",
            shows: `${prompt} variant`,
          } as const;
          return storeReply(page, projectPath, reply, { ...known, index });
        }),
      );
      if (!isStillOpen()) return;
      gallery.getState().add(variants);
      closeDialog();
      logSaved(page, variants, "variant");
    } catch (error) {
      if (!isStillOpen()) return;
      // An error whose message is empty gets the translated text instead.
      const message = errorMessage(error) || textOf(page, "imageGen.generateFailed");
      showFailure(page, message);
      logImageEntry(page, "error", "Image edit request failed", message);
    }
  });
}

/** Closes the dialog that is open now. Another one, which the author may open meanwhile, keeps its work. */
function dialogOf({ gallery }: ImagePage): () => void {
  const { editing } = gallery.getState();
  return () => {
    if (gallery.getState().editing === editing) gallery.setState({ editing: undefined });
  };
}
