import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readRegularFile } from "@tessary/desktop-agent";
import type { ImagePointer } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { buildProjectPath } from "../../ground/path-safety/project-paths";

export interface ImageFileNeeds {
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  log: Logger;
}

export type ImageFile = { bytes: Buffer } | { reason: string };

export const sha256 = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");

const refusal = (path: string): ImageFile => ({ reason: `图片路径不合法或越出项目（${path}）` });

/**
 * Reads a picture of one project. The folder comes out of a stored session, perhaps a received one, so it counts only
 * where the author has opened or keeps projects.
 */
export async function resolveImageBytesPrecise(
  projectPath: string,
  { path, b64hash }: ImagePointer,
  { allowedPaths, log }: ImageFileNeeds,
): Promise<ImageFile> {
  try {
    allowedPaths.assertSafePath(projectPath);
  } catch {
    return refusal(path);
  }
  if (!existsSync(projectPath)) return { reason: `项目目录不存在（${projectPath}）` };
  const file = pathInside(projectPath, path);
  if (!file) return refusal(path);
  if (!existsSync(file)) return { reason: `未找到图片文件（${path}）` };
  try {
    const bytes = await readRegularFile(file);
    if (b64hash && !hasHash(bytes, b64hash))
      log.warn({ relPath: path, projectPath }, "agentImageParts: precise-root image hash miss — using current bytes");
    return { bytes };
  } catch (error) {
    return { reason: `图片读取失败（${errorMessage(error)}）` };
  }
}

/** Looks for the picture in one project after another: the same name can stand for another picture elsewhere. */
export async function resolveImageBytes(
  { path, b64hash }: ImagePointer,
  projectDirs: readonly string[],
  { log }: Pick<ImageFileNeeds, "log">,
): Promise<ImageFile> {
  let first: Buffer | undefined;
  let candidates = 0;
  for (const projectDir of projectDirs) {
    const file = pathInside(projectDir, path);
    if (!file) return refusal(path);
    const bytes = await readRegularFile(file).catch(() => undefined);
    if (!bytes) continue;
    if (b64hash && hasHash(bytes, b64hash)) return { bytes };
    first ??= bytes;
    candidates++;
  }
  if (!first) return { reason: `未找到图片文件（${path}）` };
  if (candidates > 1 || b64hash)
    log.warn(
      { relPath: path, candidates },
      "agentImageParts: image pointer hash miss — falling back to existence match",
    );
  return { bytes: first };
}

/** Nothing for a path that leads out of the project. */
function pathInside(projectDir: string, path: string): string | undefined {
  try {
    return buildProjectPath(projectDir, path);
  } catch {
    return undefined;
  }
}

function hasHash(bytes: Buffer, wanted: string): boolean {
  return sha256(bytes) === wanted.trim().toLowerCase();
}
