/*
 * Holds what generating and editing have in common: texts, log entries, the error banner, the busy
 * count and the storing of pictures. Each function gets the page object, or just its gallery,
 * instead of using hooks, so work can go on after the component is gone. A picture from a model
 * passes through storeReply, which checks and names it, and storePicture, which writes it; the
 * caller decides whether it is still to be shown.
 */
import type { GeneratedImage, ImageInput } from "@tessary/shared-contracts";
import type { StoreApi } from "zustand";
import { errorText } from "../locales/error-text";
import { type TextValues, translate } from "../locales/translate";
import type { AppStore } from "../store/app-store";
import { useToastStore } from "../store/toasts";
import type { Gallery } from "./gallery";
import { createImageName, type GalleryImage, GENERATION_IMAGE_DIR, placeOf, toDataUrl } from "./picture-files";

/** What the page's work needs: the window's store, and the gallery that the author saw when it began. */
export interface ImagePage {
  app: Pick<AppStore, "getState" | "desktop">;
  gallery: StoreApi<Gallery>;
}

/**
 * Reads the language at each call, so a text made late in a long run follows a change of locale.
 */
export const textOf = ({ app }: ImagePage, key: string, values?: TextValues): string =>
  translate(app.getState().resolvedLocale, key, values);

export const logImageEntry = ({ app }: ImagePage, level: "info" | "success" | "error", message: string, detail = "") =>
  app.getState().appendOutputEntry({ scope: "image", level, message, detail });

export function showFailure(page: ImagePage, message: string): void {
  // The banner and the toast get the same text, translated once.
  const error = errorText(message, (key, values) => textOf(page, key, values));
  page.gallery.setState({ error });
  useToastStore.getState().showToast(error, "error");
}

/** Work that keeps the page from starting another generation. */
export async function whileBusy<Result>(gallery: StoreApi<Gallery>, work: () => Promise<Result>): Promise<Result> {
  // Starting also clears the last error. Counting up and down lets several runs overlap.
  gallery.setState(({ runs }) => ({ runs: runs + 1, error: undefined }));
  try {
    // The await matters: without it the count would drop as soon as the work had begun, not when
    // it ends.
    return await work();
  } finally {
    gallery.setState(({ runs }) => ({ runs: runs - 1 }));
  }
}

/** Stores a picture in the generation folder. */
export async function storePicture(
  { app }: ImagePage,
  projectPath: string,
  { b64Json, mimeType }: ImageInput,
  fileName: string,
) {
  const request = { b64Json, mimeType, directory: GENERATION_IMAGE_DIR, fileName } as const;
  return placeOf(await app.desktop.saveBase64Image(projectPath, request));
}

/** Stores a picture that a model has sent. `shows` names its file, `index` is its place in the reply. */
export async function storeReply(
  page: ImagePage,
  projectPath: string,
  { b64Json, mimeType = "image/png", dataUrl }: GeneratedImage,
  { shows, index, ...known }: Pick<GalleryImage, "id" | "prompt" | "source"> & { shows: string; index: number },
): Promise<GalleryImage> {
  // Only base64 can be stored, so a reply that has just an address counts as a failure.
  if (!b64Json) throw new Error(textOf(page, "imageGen.missingBase64"));
  const name = createImageName(shows, index, Date.now());
  const place = await storePicture(page, projectPath, { b64Json, mimeType }, name);
  // An empty data URL is replaced too, not only an absent one, so the new picture can be shown
  // without reading its file.
  return { ...known, ...place, mimeType, dataUrl: dataUrl || toDataUrl(b64Json, mimeType), assetAdded: false };
}

/** "Saved 2 variants to …" */
export function logSaved(page: ImagePage, images: readonly GalleryImage[], what: string): void {
  // The noun comes in the singular: "generated image" gives "1 generated image" or "2 generated
  // images".
  const count = `${images.length} ${what}${images.length === 1 ? "" : "s"}`;
  const paths = images.map(({ tempRelativePath }) => tempRelativePath).join(", ");
  logImageEntry(page, "success", `Saved ${count} to ${GENERATION_IMAGE_DIR}`, paths);
}
