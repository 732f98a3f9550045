import { posix } from "node:path";
import {
  MATERIAL_EXTENSIONS,
  MATERIAL_FORMATS,
  type Material,
  type MaterialFormat,
  sanitizeDiskName,
} from "@tessary/shared-contracts";
import { hashOf } from "../../../ground/content-hash";

// Paths of materials start from the lane's folder of source files and have "/" on every system.

export const MATERIAL_MAX_FILE_BYTES = 50 * 1024 * 1024;
/** In one import. */
export const MATERIAL_IMPORT_MAX_BATCH = 250;

/** By the name alone. */
export function formatOf(path: string): MaterialFormat | undefined {
  const extension = posix.extname(path).toLowerCase();
  return MATERIAL_FORMATS.find((format) => MATERIAL_EXTENSIONS[format].includes(extension));
}

/** Undefined for a path that leads out of the folder, or to something hidden, as the derived texts are. */
export function normalizeMaterialRelPath(input: string): string | undefined {
  const path = input.replace(/^\\+/, "").replaceAll("\\", "/");
  if (path === "" || path.startsWith("/") || /^[A-Za-z]:/.test(path)) return undefined;
  const normal = posix.normalize(path);
  return normal.split("/").some((segment) => segment.startsWith(".")) ? undefined : normal;
}

/** As provenance keeps it: in a project, from the project's folder on. */
export const materialSourcePath = (scope: Material["scope"], relPath: string): string =>
  scope === "project" ? `materials/${relPath}` : relPath;

/** Of a material that is registered for the first time. */
export const materialIdFor = (scope: Material["scope"], sourcePath: string): string =>
  `mat-${hashOf(`${scope}\0${sourcePath}`).slice(0, 12)}`;

/** The Markdown copy of a source. Sources that differ only in their extension would share it. */
export function derivedRelPathFor(relPath: string): string {
  const { dir, name } = posix.parse(relPath);
  return posix.join(".derived", dir, `${sanitizeDiskName(name) || "untitled"}.md`);
}
