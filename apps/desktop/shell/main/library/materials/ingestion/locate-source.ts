import { createHash } from "node:crypto";
import { createReadStream, existsSync, statSync } from "node:fs";
import { dirname, join, posix } from "node:path";
import { errorMessage, formatNames, MATERIAL_FORMATS, type MaterialFormat } from "@tessary/shared-contracts";
import { assertWithinProject } from "../../../ground/path-safety/containment";
import type { Lane } from "../lane";
import { type IngestFailure, ingestFailure } from "./ingest-failure";
import { derivedRelPathFor, formatOf, MATERIAL_MAX_FILE_BYTES, normalizeMaterialRelPath } from "./source-path";

const MEGABYTE = 1024 * 1024;

export interface LocatedSource {
  ok: true;
  relPath: string;
  format: MaterialFormat;
  file: string;
  derivedRelPath: string;
  derivedFile: string;
}

/** Where a source and its derived text lie, once it is known that the source can be taken in. */
export function locateSource(lane: Lane, sourceRelPath: string): LocatedSource | IngestFailure {
  const relPath = normalizeMaterialRelPath(sourceRelPath);
  if (relPath === undefined) {
    const error = `非法材料路径：${sourceRelPath}（需为 materials 内相对路径，排除 .derived/ 与隐藏段）。`;
    return ingestFailure("invalid-path", error);
  }
  const format = formatOf(relPath);
  if (!format) {
    const extension = posix.extname(relPath) || "(无扩展名)";
    const error = `不支持的原料格式：${extension}（支持 ${formatNames(MATERIAL_FORMATS)}）`;
    return ingestFailure("unsupported-format", error);
  }
  const file = join(lane.materialsRoot, relPath);
  if (!isWithin(lane.materialsRoot, file)) {
    return ingestFailure("invalid-path", `材料路径越出车道根：${sourceRelPath}`);
  }
  const size = sizeOfSource(lane, relPath);
  if (typeof size === "object") return size;
  if (size > MATERIAL_MAX_FILE_BYTES) {
    return ingestFailure("too-large", `材料文件过大（${Math.round(size / MEGABYTE)}MB，超过 50MB 上限）。`);
  }
  const derivedRelPath = derivedRelPathFor(relPath);
  const derivedFile = join(lane.materialsRoot, derivedRelPath);
  if (!isWithin(lane.materialsRoot, derivedFile)) {
    return ingestFailure("invalid-path", `派生路径越出车道根：${derivedRelPath}`);
  }
  return { ok: true, relPath, format, file, derivedRelPath, derivedFile };
}

/**
 * "missing" costs a material its record, with all that the author wrote about it. On a disk that is not plugged in, or
 * behind a refused right, the file may well be there.
 */
export function sizeOfSource({ materialsRoot }: Lane, relPath: string): number | IngestFailure {
  try {
    return statSync(join(materialsRoot, relPath)).size;
  } catch (error) {
    const isGone = (error as NodeJS.ErrnoException).code === "ENOENT" && existsSync(dirname(materialsRoot));
    if (isGone) return ingestFailure("missing", `材料文件不存在或无法访问：${relPath}`);
    return ingestFailure("read-failed", `读取文件失败：${errorMessage(error)}`);
  }
}

/** By which a file is recognised, whatever its time stamp says. */
export async function hashOfSource({ materialsRoot }: Lane, relPath: string): Promise<string | undefined> {
  const file = join(materialsRoot, relPath);
  try {
    const stats = statSync(file);
    if (!stats.isFile() || stats.size > MATERIAL_MAX_FILE_BYTES) return undefined;
    const hash = createHash("sha256");
    for await (const part of createReadStream(file)) hash.update(part);
    return `sha256:${hash.digest("hex")}`;
  } catch {
    // Whoever reads the file says what is wrong with it.
    return undefined;
  }
}

function isWithin(folder: string, path: string): boolean {
  try {
    assertWithinProject(folder, path);
    return true;
  } catch {
    return false;
  }
}
