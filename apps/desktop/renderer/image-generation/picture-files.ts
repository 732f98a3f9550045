import type { FolderEntry, SavedImage } from "@tessary/shared-contracts";
import { normalizePath, normalizeRelativePath } from "../store/project/project-paths";

/** Where generated pictures, saved edits, variants and masks lie until the author takes them over. */
export const GENERATION_IMAGE_DIR = "temp/images/generation";

export interface GalleryImage {
  id: string;
  prompt: string;
  mimeType: string;
  /** Empty until the file has been read, and again once its page is far away. */
  dataUrl: string;
  /** The file's first place inside the project. */
  tempRelativePath: string;
  /** Where the file lies now. */
  tempFullPath: string;
  /** Inside the project, once the picture has moved to the asset library. */
  savedRelativePath?: string;
  assetAdded: boolean;
  /** "edited" also for variants, "loaded" for what the folder held already. */
  source: "generated" | "edited" | "loaded";
  /** It has yet to be read. */
  loading?: boolean;
}

const PICTURE = /\.(?:png|jpe?g|gif|webp|bmp)$/i;
const MASK = /-mask\.[^.]+$/i;

/**
 * The pictures of the listed generation folder, the newest first. Masks belong to the pictures beside them. `prompts` has
 * the author's words by the picture's place, as far as they are known.
 */
export function picturesInFolder(
  listing: readonly FolderEntry[],
  projectPath: string,
  prompts: ReadonlyMap<string, string>,
): GalleryImage[] {
  const { compare } = new Intl.Collator();
  return listing
    .filter(({ isDir, name }) => !isDir && PICTURE.test(name) && !MASK.test(name))
    .sort((a, b) => timeInName(b.name) - timeInName(a.name) || compare(b.name, a.name))
    .map(({ name }) => {
      const tempRelativePath = `${GENERATION_IMAGE_DIR}/${name}`;
      return {
        id: `loaded-${tempRelativePath}`,
        prompt: prompts.get(tempRelativePath) ?? name,
        mimeType: "image/png",
        dataUrl: "",
        tempRelativePath,
        tempFullPath: joinProjectPath(projectPath, tempRelativePath),
        assetAdded: false,
        source: "loaded",
        loading: true,
      };
    });
}

export const placeOf = ({ relativePath, fullPath }: SavedImage) => ({
  tempRelativePath: normalizeRelativePath(relativePath),
  tempFullPath: normalizePath(fullPath),
});

export const joinProjectPath = (projectPath: string, relativePath: string): string =>
  `${normalizePath(projectPath).replace(/\/+$/, "")}/${normalizeRelativePath(relativePath)}`;

const MAX_NAME_LENGTH = 36;

/** A file name that tells what the picture shows. `index` is its place in the batch, `now` the time in milliseconds. */
export function createImageName(text: string, index: number, now: number): string {
  const words = text
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9\u4e00-\u9fa5]+/g, "-")
    .replace(/^-+|-+$/g, "");
  return `${words.slice(0, MAX_NAME_LENGTH) || "image"}-${index + 1}-${now}`;
}

/** Zero for a file that was put there by hand. */
const timeInName = (name: string): number => Number(/-\d+-(\d{13})\.[^.]+$/.exec(name)?.[1] ?? 0);

/** What such a name tells, without the numbers. That of an edit also holds the name of the picture it was made from. */
export const wordsOfImageName = (name: string): string =>
  timeInName(name) > 0 ? name.replace(/\.[^.]+$/, "").replace(/-\d+-\d{13}(?:-(?:png|jpe?g|webp))?/g, "") : name;

export const toDataUrl = (b64Json: string, mimeType: string): string => `data:${mimeType};base64,${b64Json}`;

export const dataUrlToBase64 = (dataUrl: string): string => dataUrl.slice(dataUrl.indexOf(",") + 1 || dataUrl.length);
