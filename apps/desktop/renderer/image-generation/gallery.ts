import { errorMessage } from "@tessary/shared-contracts";
import { createStore, type StoreApi } from "zustand";
import { translate } from "../locales/translate";
import type { AppStore } from "../store/app-store";
import { readFileAsDataUrl } from "../store/attachments/compress-image";
import { stillOpen } from "../store/project/still-open";
import { type GalleryImage, GENERATION_IMAGE_DIR, joinProjectPath, picturesInFolder, toDataUrl } from "./picture-files";

export const PAGE_SIZE = 12;
export const ACCEPTED_TYPES: readonly string[] = ["image/png", "image/jpeg", "image/webp"];
const MAX_UPLOAD_BYTES = 25 * 1024 * 1024;

/** A picture that the model is to work from. */
export interface ReferenceImage {
  mimeType: string;
  dataUrl: string;
}

/** The image page while it is shown for one project. */
export interface Gallery {
  /** Newest first. */
  images: GalleryImage[];
  /** Counted from 0; may lie beyond the last page. */
  pageIndex: number;
  previewId: string | undefined;
  /** The picture in the edit dialog. Another object for each opening, so that late work closes only its own dialog. */
  editing: { id: string } | undefined;
  reference: ReferenceImage | undefined;
  /** Generations and variants under way. */
  runs: number;
  /** For the banner. */
  error: string | undefined;
  /** Shows what lies in the generation folder and is not in the gallery yet. */
  load(): Promise<void>;
  /** Puts new pictures in front and shows them. */
  add(images: readonly GalleryImage[]): void;
  change(id: string, changes: Partial<GalleryImage>): void;
  remove(id: string): void;
  /** Reads the pictures in sight, and forgets the data of those far away. */
  readInSight(): Promise<void>;
  attach(file: File): Promise<void>;
  /** The page is shown, until the answered function is called: then nothing is read any more. */
  enter(): () => void;
}

export const pageCount = (images: readonly unknown[]): number => Math.max(1, Math.ceil(images.length / PAGE_SIZE));

export const shownPage = ({ images, pageIndex }: Pick<Gallery, "images" | "pageIndex">): number =>
  Math.min(pageIndex, pageCount(images) - 1);

export function createGallery({ getState, desktop }: Pick<AppStore, "getState" | "desktop">): StoreApi<Gallery> {
  const isStillOpen = stillOpen(getState);
  const projectPath = getState().currentProject?.path;

  return createStore<Gallery>()((set, get) => {
    let isShown = true;
    let isReading = false;

    const logFailure = (message: string, error: unknown) =>
      getState().appendOutputEntry({ scope: "image", level: "error", message, detail: errorMessage(error) });

    async function read({ id, tempFullPath }: GalleryImage) {
      let changes: Partial<GalleryImage> = { loading: false };
      try {
        const file = await desktop.readFileBinary(tempFullPath);
        if (file) changes = { ...changes, mimeType: file.mimeType, dataUrl: toDataUrl(file.base64, file.mimeType) };
      } catch (error) {
        logFailure("Failed to read image", error);
      }
      get().change(id, changes);
    }

    return {
      images: [],
      pageIndex: 0,
      previewId: undefined,
      editing: undefined,
      reference: undefined,
      runs: 0,
      error: undefined,

      async load() {
        if (!projectPath) return;
        try {
          // Only this folder: beside it a work may have thousands of chapters.
          const listing = await desktop.readDirectory(joinProjectPath(projectPath, GENERATION_IMAGE_DIR), 1);
          if (!isStillOpen()) return;
          const known = new Set(get().images.map(({ tempRelativePath }) => tempRelativePath));
          const prompts = new Map(
            getState().imageGenResultsMeta.map((result) => [result.tempRelativePath, result.prompt]),
          );
          const added = picturesInFolder(listing, projectPath, prompts).filter(
            (image) => !known.has(image.tempRelativePath),
          );
          if (added.length > 0) get().add(added);
        } catch (error) {
          if (isStillOpen()) logFailure("Failed to read generated image folder", error);
        }
      },

      add: (added) => set(({ images }) => ({ images: [...added, ...images], pageIndex: 0 })),
      change: (id, changes) =>
        set(({ images }) => ({ images: images.map((image) => (image.id === id ? { ...image, ...changes } : image)) })),
      remove: (id) =>
        set(({ images, previewId }) => ({
          images: images.filter((image) => image.id !== id),
          previewId: previewId === id ? undefined : previewId,
        })),

      async readInSight() {
        forgetFarPages();
        if (isReading) return;
        isReading = true;
        // One after another, always the one that is wanted by now: each may have tens of megabytes.
        for (let next = firstToRead(get()); next && isShown && isStillOpen(); next = firstToRead(get())) {
          await read(next);
        }
        isReading = false;
      },

      async attach(file) {
        const refusal = uploadRefusal(file);
        if (refusal) {
          set({ error: translate(getState().resolvedLocale, refusal) });
          return;
        }
        try {
          const dataUrl = await readFileAsDataUrl(file);
          set({ reference: { mimeType: file.type, dataUrl }, error: undefined });
        } catch (error) {
          set({ error: errorMessage(error) });
        }
      },

      enter() {
        isShown = true;
        return () => {
          isShown = false;
        };
      },
    };

    function forgetFarPages() {
      const { images } = get();
      const kept = new Set([...inSight(get()), ...pageOf(get(), -1), ...pageOf(get(), 1)]);
      if (!images.some((image) => image.dataUrl && !kept.has(image))) return;
      set({
        images: images.map((image) =>
          image.dataUrl && !kept.has(image) ? { ...image, dataUrl: "", loading: true } : image,
        ),
      });
    }
  });
}

function uploadRefusal({ type, size }: File): string | undefined {
  if (!ACCEPTED_TYPES.includes(type)) return "imageGen.uploadInvalidType";
  return size > MAX_UPLOAD_BYTES ? "imageGen.uploadTooLarge" : undefined;
}

/** The pictures of the shown page, or of one beside it. */
export function pageOf(gallery: Pick<Gallery, "images" | "pageIndex">, beside = 0): GalleryImage[] {
  const start = (shownPage(gallery) + beside) * PAGE_SIZE;
  return start < 0 ? [] : gallery.images.slice(start, start + PAGE_SIZE);
}

/** First the one that the author looks at alone. */
const inSight = (gallery: Gallery): GalleryImage[] => [
  ...gallery.images.filter(({ id }) => id === gallery.previewId || id === gallery.editing?.id),
  ...pageOf(gallery),
];

const firstToRead = (gallery: Gallery): GalleryImage | undefined => inSight(gallery).find(({ loading }) => loading);
