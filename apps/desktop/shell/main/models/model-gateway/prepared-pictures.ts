import { extname } from "node:path";
import type { ImageInput, ImagePointer } from "@tessary/shared-contracts";
import { errorMessage, mimeTypeFromExt } from "@tessary/shared-contracts";
import {
  type ImageFile,
  type ImageFileNeeds,
  resolveImageBytes,
  resolveImageBytesPrecise,
  sha256,
} from "./find-image-file";
import { createRecentValues } from "./recent-values";

/** Checks a picture and brings it down to a size that models take. */
export type PrepareImage = (imageB64: string, declaredMimeType: string) => PrepareOutcome | Promise<PrepareOutcome>;
export type PrepareOutcome = { ok: true; buffer: Uint8Array; mimeType: string } | { ok: false; reason: string };

/** As it is sent. The hash is that of these bytes, not of the file. */
export interface PreparedPicture {
  hash: string;
  image: ImageInput;
}

export interface PreparedPicturesNeeds extends ImageFileNeeds {
  /** Searched for pictures that do not name their project, in this order. */
  listProjectDirs: () => string[];
}

/** In characters of base64. An agent sends its whole history at every step, and the pictures with it. */
const KEPT_PICTURES = 64 * 1024 * 1024;
/** In characters, a hash for each pointer. */
const KEPT_HASHES = 1024 * 1024;

/** The pictures of conversations, read and prepared once as long as they are in use. */
export function createPreparedPictures(prepare: PrepareImage, needs: PreparedPicturesNeeds) {
  const pictures = createRecentValues<PreparedPicture>(KEPT_PICTURES, ({ image }) => image.b64Json.length);
  const hashes = createRecentValues<string>(KEPT_HASHES, (hash) => hash.length);

  const readAndPrepare = async (pointer: ImagePointer): Promise<PreparedPicture | { reason: string }> => {
    const file = await readFile(pointer);
    if ("reason" in file) return { reason: `图片读取失败，${file.reason}` };
    const declaredType = mimeTypeFromExt(extname(pointer.path)) ?? "";
    const prepared = await prepare(file.bytes.toString("base64"), declaredType);
    if (!prepared.ok) return { reason: `图片处理失败，${prepared.reason}` };
    const { buffer, mimeType } = prepared;
    return { hash: sha256(buffer), image: { b64Json: Buffer.from(buffer).toString("base64"), mimeType } };
  };

  const readFile = (pointer: ImagePointer): Promise<ImageFile> =>
    pointer.projectPath === undefined
      ? resolveImageBytes(pointer, needs.listProjectDirs(), needs)
      : resolveImageBytesPrecise(pointer.projectPath, pointer, needs);

  return {
    /** Known without a look at the file, once a picture whose pointer carries a hash has been prepared. */
    hashOf: (pointer: ImagePointer): string | undefined => hashes.get(pointerName(pointer)),

    async load(pointer: ImagePointer): Promise<PreparedPicture | { reason: string }> {
      const knownHash = hashes.get(pointerName(pointer));
      const known = knownHash && pictures.get(knownHash);
      if (known) return known;
      try {
        const picture = await readAndPrepare(pointer);
        if ("reason" in picture) return picture;
        pictures.set(picture.hash, picture);
        if (pointer.b64hash) hashes.set(pointerName(pointer), picture.hash);
        return picture;
      } catch (error) {
        return { reason: `图片处理失败，${errorMessage(error)}` };
      }
    },
  };
}

export const pointerName = ({ projectPath, path, b64hash }: ImagePointer): string =>
  JSON.stringify([projectPath, path, b64hash]);
