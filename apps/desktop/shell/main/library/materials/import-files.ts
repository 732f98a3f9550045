/*
 * Copies picked files into the source folder of a lane and registers them one after the other.
 * Scope, paths, lane and folder are settled first, and a failure there refuses the whole call.
 * From then on each path ends in one list of a shared result: rejected before any copying, failed
 * while being copied or registered, or imported. A rejected or failed file does not stop those
 * after it.
 */
import { readdirSync, realpathSync, type Stats, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, isAbsolute, join } from "node:path";
import {
  errorMessage,
  isRecord,
  type MaterialImportRejection,
  type MaterialImportReply,
  type MaterialImportResult,
  refuse,
  textsIn,
} from "@tessary/shared-contracts";
import { copyWhole } from "../../ground/import-picked-files";
import type { Logger } from "../../ground/logging/process-logger";
import { createWorkQueues } from "../../ground/work-queues";
import type { ImportSources } from "../../workspace/project-files/import-sources";
import { type ChannelLane, coerceScopeInput, type ResolveChannelLane } from "./channel-lane";
import { isDiskFull } from "./ingestion/ingest-failure";
import { formatOf, MATERIAL_IMPORT_MAX_BATCH, MATERIAL_MAX_FILE_BYTES } from "./ingestion/source-path";
import type { Materials } from "./materials";
import { freeSourcePath, hasStemConflict, makeSourceFolder } from "./place-in-lane";

export interface ImportFilesNeeds {
  materials: Pick<Materials, "materialIndexer" | "sendMaterialChanged">;
  resolveLane: ResolveChannelLane;
  importSources: Pick<ImportSources, "isSensitiveImportSource">;
  log: Logger;
}

/** Copies files of the author into a lane. Each is registered before the next one is copied. */
export function createImportFiles(needs: ImportFilesNeeds) {
  const { materials, resolveLane, log } = needs;
  // Queued by folder, so that looking for a copy and making one form a single step. Otherwise two
  // imports at the same time could both find no copy and store the same file twice.
  const inTurn = createWorkQueues();

  /** Answers the name in the folder. The author may have dropped the same files twice. */
  const copyOnce = (path: string, folder: string) =>
    inTurn(folder, async () => {
      const copy = await findCopy(path, folder);
      // The name is read from the path that was written, which can differ from that of the picked
      // file when its own name is taken.
      return copy ?? basename(await copyWhole(folder, path, () => freeSourcePath(folder, basename(path))));
    });

  // Answers nothing: what became of the file is written into `result`, and errors from copying and
  // registering are caught here.
  const importFile = async (lane: ChannelLane, folder: string, path: string, result: MaterialImportResult) => {
    const name = basename(path);
    let relPath = "";
    // The default is worked out at each call. While `relPath` is still empty no copy exists, and
    // the file is not marked as tried again; once the copy lies in the folder, it is.
    const fail = (reason: string, error?: string, isTriedAgain = relPath !== "") =>
      void result.failed.push({ name, relPath, reason, error, isTriedAgain });
    try {
      relPath = await copyOnce(path, folder);
    } catch (error) {
      log.warn({ err: errorMessage(error), name }, "materials:import copy failed");
      return fail(`拷入失败：${errorMessage(error)}`, isDiskFull(error) ? "磁盘已满，没有拷入" : undefined);
    }
    try {
      const registered = await materials.materialIndexer.registerMaterial(lane.descriptor, relPath);
      // Here the mark depends on the material id instead: a rejection that carries one is not
      // marked as tried again, one without it is.
      if (registered.outcome === "rejected")
        return fail(`摄取失败：${registered.reason}`, registered.error, registered.materialId === undefined);
      if (registered.outcome === "unregistered") return fail("项目未注册（重开项目后 watcher 自愈登记）");
      const { materialId, outcome } = registered;
      result.imported.push({ name, relPath, materialId, outcome });
      const { scope, projectId } = lane;
      materials.sendMaterialChanged({ scope, projectId, materialId, reason: "imported" });
    } catch (error) {
      log.warn({ err: errorMessage(error), relPath }, "materials:import register threw");
      fail(`登记失败：${errorMessage(error)}`);
    }
  };

  return async function importMaterials(input: unknown): Promise<MaterialImportReply> {
    const { scope, projectId } = coerceScopeInput(input);
    const paths = isRecord(input) ? textsIn(input.absolutePaths) : [];
    if (!scope || paths.length === 0) return refuse("invalid-input", "需要 scope 与非空 absolutePaths");
    const lane = resolveLane({ scope, projectId });
    if (!lane) return refuse("unregistered", "项目车道需要有效 projectId（注册库可解析）");
    let folder: string;
    try {
      folder = makeSourceFolder(lane);
    } catch (error) {
      return refuse("operation-failed", `materials 目录创建失败：${errorMessage(error)}`);
    }

    const result: MaterialImportResult = { ok: true, imported: [], rejected: [], failed: [] };
    // `basename` is empty for a root such as "/", and the path itself then serves as the name.
    const reject = (path: string, kind: MaterialImportRejection) =>
      result.rejected.push({ name: basename(path) || path, kind });
    // Paths beyond the limit are rejected without a look at the disk, and so they stand first
    // among the rejected.
    for (const path of paths.slice(MATERIAL_IMPORT_MAX_BATCH)) reject(path, "batch-overflow");
    // Check and import alternate on purpose. The stem check reads the folder, so of two files in
    // one batch with the same stem but different extensions, the second has to meet the copy of
    // the first.
    for (const path of paths.slice(0, MATERIAL_IMPORT_MAX_BATCH)) {
      const rejection = rejectionOf(path, folder, needs.importSources);
      if (rejection) reject(path, rejection);
      else await importFile(lane, folder, path, result);
    }
    return result;
  };
}

/** Authors choose all files again after an import that was interrupted. Of several versions, each has a number. */
async function findCopy(path: string, folder: string): Promise<string | undefined> {
  const name = basename(path);
  const { size } = statSync(path);
  // For "a.txt" this finds "a.txt" and "a-2.txt", whose number is cut off before comparing, but
  // not "a-b.txt". A picked "a-2.txt" is found under its own full name.
  const namesakes = readdirSync(folder).filter((source) =>
    [source, source.replace(/-\d+(?=\.\w+$)/, "")].includes(name),
  );
  for (const source of namesakes) {
    const known = join(folder, source);
    // Sizes are compared first, so that contents are read only where they can be equal. The bytes
    // decide, not the name or the date.
    if (statSync(known).size === size && (await readFile(known)).equals(await readFile(path))) return source;
  }
  return undefined;
}

/**
 * The order decides which reason the author sees: a sensitive file is reported as such even if its
 * format or size would be refused too.
 */
function rejectionOf(
  path: string,
  folder: string,
  { isSensitiveImportSource }: ImportFilesNeeds["importSources"],
): MaterialImportRejection | undefined {
  const name = basename(path);
  if (!isAbsolute(path) || name.startsWith(".") || name === "node_modules") return "unsupported-format";
  let stats: Stats;
  let realPath: string;
  try {
    stats = statSync(path);
    // A link is judged by the place it leads to, while its format is still read from its own name.
    // A broken link throws here or above and counts as missing.
    realPath = realpathSync(path);
  } catch {
    return "missing";
  }
  if (!stats.isFile()) return "unsupported-format";
  if (isSensitiveImportSource(realPath)) return "sensitive";
  if (!formatOf(name)) return "unsupported-format";
  // A file of exactly the limit passes.
  if (stats.size > MATERIAL_MAX_FILE_BYTES) return "too-large";
  return hasStemConflict(folder, name) ? "stem-conflict" : undefined;
}
