/*
 * Turns base64 data from a page into a picture file in one of the permitted project folders, and
 * answers where it lies. The request is checked in full before a folder or file is made.
 */
import { existsSync, mkdirSync } from "node:fs";
import { basename, dirname } from "node:path";
import { atomicWriteFileSync, readRegularFileSync } from "@tessary/desktop-agent";
import {
  ALLOWED_IMAGE_DIRS,
  extFromMimeType,
  type ImageSaveRequest,
  isRecord,
  type SavedImage,
  sanitizeDiskName,
} from "@tessary/shared-contracts";
import { uniquePath } from "../../ground/path-safety/free-name";
import { assertProjectFolder, buildProjectPath } from "../../ground/path-safety/project-paths";

/** Saves a picture that a page holds. Another picture of that name stays, since messages and drafts may show it. */
export function saveBase64Image(projectDir: string, request: ImageSaveRequest): SavedImage {
  assertProjectFolder(projectDir);
  if (!isRecord(request)) throw new Error("Invalid image data");
  const { directory, b64Json } = request;
  if (!ALLOWED_IMAGE_DIRS.includes(directory)) throw new Error("Invalid image directory");
  // Decoding skips invalid characters instead of throwing, so missing, non-text and undecodable
  // data all end as zero bytes and fail the next check.
  const picture = Buffer.from(typeof b64Json === "string" ? b64Json : "", "base64");
  if (picture.length === 0) throw new Error("Invalid image data");

  const wanted = buildProjectPath(projectDir, `${directory}/${createImageFileName(request)}`);
  mkdirSync(dirname(wanted), { recursive: true });
  // Saving the same bytes under the same name again reuses the file; different bytes get a free
  // name beside it.
  const isSaved = existsSync(wanted) && readRegularFileSync(wanted).equals(picture);
  const fullPath = isSaved ? wanted : uniquePath(dirname(wanted), basename(wanted));
  if (!isSaved) atomicWriteFileSync(fullPath, picture);
  const fileName = basename(fullPath);
  return { relativePath: `${directory}/${fileName}`, fullPath, fileName };
}

function createImageFileName({ mimeType, fileName }: Pick<ImageSaveRequest, "mimeType" | "fileName">): string {
  const extension = extFromMimeType(mimeType);
  const base = typeof fileName === "string" ? sanitizeFileName(fileName) : `image-${Date.now()}`;
  // For the extension ".png", "Cover.PNG" stays as it is, while "cover.jpeg" becomes
  // "cover.jpeg.png".
  return base.toLowerCase().endsWith(extension) ? base : base + extension;
}

function sanitizeFileName(value: string): string {
  // "my  cover" becomes "my-cover" before sanitizing; a name of which nothing remains becomes
  // "image".
  return sanitizeDiskName(value.replace(/\s+/g, "-")) || "image";
}
