/*
 * Turns the prompt and parameters in the store into one background task that asks the model,
 * stores each picture of the reply, and then shows them. Everything the request needs is read when
 * the task is submitted, so later typing does not alter it. Files go to the project that was open
 * at the start; gallery, result records and messages change only while that project is still open.
 * A cancelled run deletes its files, and every failure is thrown on so that the task ends with it.
 */
import { cutText, errorMessage } from "@tessary/shared-contracts";
import { generateImage } from "../store/image-generation/generate-image";
import { paramsToRequestPayload } from "../store/image-generation/image-families";
import type { ImageGenResultMeta } from "../store/image-generation/image-generation-slice";
import { stillOpen } from "../store/project/still-open";
import type { ImageSlot } from "./choose-model";
import { type ImagePage, logImageEntry, logSaved, showFailure, storeReply, textOf, whileBusy } from "./image-page";
import { dataUrlToBase64, type GalleryImage } from "./picture-files";

const LABEL_CHARACTERS = 40;

/**
 * Has the model paint what the author describes, or change their reference picture. It runs as a background task: leaving
 * the page does not end it, and a cancelled one removes what it had stored.
 */
export function generatePictures(page: ImagePage, { ref, key, entry }: ImageSlot): void {
  const { app, gallery } = page;
  const { getState, desktop } = app;
  const { currentProject, imageGenPrompt, imageGenParams, imageGenFamily } = getState();
  const prompt = imageGenPrompt.trim();
  if (!currentProject || !prompt) return;
  const projectPath = currentProject.path;
  const isStillOpen = stillOpen(getState);
  const { reference } = gallery.getState();
  const image = reference && { b64Json: dataUrlToBase64(reference.dataUrl), mimeType: reference.mimeType };
  const payload = paramsToRequestPayload(imageGenParams, imageGenFamily);
  // With a reference picture exactly one result is asked for, whatever number the author has set:
  // n 4 becomes 1.
  const params = image ? { ...payload, n: 1 } : payload;

  const detail = `${key.name} · ${entry.alias} ${params.size} x${params.n}`;
  logImageEntry(page, "info", image ? "Image edit request started" : "Image generation request started", detail);

  async function paint(signal: AbortSignal): Promise<ImageGenResultMeta[]> {
    const saved: GalleryImage[] = [];
    // Checked after each await, since a request or a save that is already under way runs to its
    // end.
    const stopIfCancelled = () => {
      if (signal.aborted) throw new Error("Image generation cancelled");
    };
    try {
      const { images } = await generateImage(desktop, { ref, prompt, params, image });
      stopIfCancelled();
      if (images.length === 0) throw new Error(textOf(page, "imageGen.missingBase64"));
      // One time for the whole reply, so ids differ by the index alone: the second picture gets
      // this number followed by "-1".
      const now = Date.now();
      for (const [index, reply] of images.entries()) {
        const known = { id: `${now}-${index}`, prompt, source: "generated", shows: prompt, index } as const;
        // Saved one after another and noted at once, so that a cancel knows which files to delete.
        saved.push(await storeReply(page, projectPath, reply, known));
        stopIfCancelled();
      }
    } catch (error) {
      if (signal.aborted) {
        // Settled rather than all, so one file that cannot be deleted neither stops the others nor
        // hides the cancellation.
        await Promise.allSettled(
          saved.map(({ tempRelativePath }) => desktop.deleteProjectFile(projectPath, tempRelativePath)),
        );
      } else if (isStillOpen()) {
        showFailure(page, errorMessage(error));
      }
      throw error;
    }
    const results = saved.map(toResult);
    // Asked again here because the author may have changed projects during the saves; the files
    // stay in the old project's folder, where its gallery finds them on loading.
    if (isStillOpen()) {
      gallery.getState().add(saved);
      getState().prependImageGenResults(results);
      logSaved(page, saved, "generated image");
    }
    return results;
  }

  const label = textOf(page, image ? "imageGen.editLabel" : "imageGen.genLabel");
  getState().submitBgTask({
    type: "image_gen",
    label: `${label}图片: ${cutText(prompt, LABEL_CHARACTERS, "")}`,
    execute: (signal) => whileBusy(gallery, () => paint(signal)),
  });
}

/** Without the picture itself: this is kept over restarts. */
const toResult = ({ id, prompt, tempRelativePath, mimeType, assetAdded, source }: GalleryImage) => ({
  id,
  prompt,
  tempRelativePath,
  mimeType,
  assetAdded,
  source,
});
