import { readdirSync, rmSync, statSync } from "node:fs";
import { lstat, readdir, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import { homeMarkerPath, readHomeMarker } from "./home";

export const BRIDGE_HOME_MAX_AGE_MS = 604_800_000;
export const AGY_TMP_SWEEP_MAX_AGE_MS = 86_400_000;
/** The working folder of one process. */
export const AGY_TMP_DIR_NAME_RE = /^agy-[A-Za-z0-9]{6}$/;

export interface HomeSweep {
  homeRoot: string;
  activeSessionIds: readonly string[];
  isPidAlive?: (pid: number) => boolean;
  ownPid?: number;
  warn: (message: string) => void;
}

export interface SweptHomes {
  removed: string[];
  skipped: { path: string; reason: string }[];
}

/** Removes the homes that earlier runs left behind. They hold copies of the author's login. */
export async function sweepStaleBridgeHomes({
  homeRoot,
  activeSessionIds,
  isPidAlive = isProcessAlive,
  ownPid = process.pid,
  warn,
}: HomeSweep): Promise<SweptHomes> {
  const swept: SweptHomes = { removed: [], skipped: [] };
  const remove = async (path: string) => {
    await rm(path, { recursive: true, force: true }).catch(() => undefined);
    swept.removed.push(path);
  };

  async function isLeft(path: string, folderChangedAt: number): Promise<boolean> {
    const { pid, sessionId } = readHomeMarker(path);
    if (pid === undefined || !isPidAlive(pid)) return true;
    if (pid === ownPid) return !activeSessionIds.some((active) => active === sessionId);
    const { mtimeMs } = await stat(homeMarkerPath(path));
    return Date.now() - Math.max(folderChangedAt, mtimeMs) > BRIDGE_HOME_MAX_AGE_MS;
  }

  for (const name of await readdir(homeRoot).catch(() => [])) {
    const path = join(homeRoot, name);
    try {
      const entry = await lstat(path);
      if (!entry.isDirectory()) {
        await remove(path);
      } else if (await isLeft(path, entry.mtimeMs)) {
        await remove(path);
        warn(`[agy-bridge] 清扫残留假宿副本：${path}`);
      } else {
        swept.skipped.push({ path, reason: "live-foreign-pid" });
      }
    } catch (error) {
      swept.skipped.push({ path, reason: errorMessage(error) });
    }
  }
  return swept;
}

function isProcessAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

export interface TempEntry {
  name: string;
  isFolder: boolean;
  /** Milliseconds. */
  changedAt: number;
  childrenChangedAt: readonly number[];
}

/** An empty one has lost its process, whatever its age. */
export function isStaleAgyTempEntry({ name, isFolder, changedAt, childrenChangedAt }: TempEntry, cutOff: number) {
  if (!isFolder || !AGY_TMP_DIR_NAME_RE.test(name)) return false;
  return childrenChangedAt.length === 0 || childrenChangedAt.concat(changedAt).every((time) => time < cutOff);
}

/** At once, before the first process of this run gets its own working folder, which is empty too. */
export function sweepStaleAgyTempSessionDirs(log: Pick<Logger, "debug">, root = tmpdir()): void {
  const cutOff = Date.now() - AGY_TMP_SWEEP_MAX_AGE_MS;
  let swept = 0;
  try {
    for (const entry of readdirSync(root, { withFileTypes: true })) {
      const { name } = entry;
      if (!AGY_TMP_DIR_NAME_RE.test(name) || !entry.isDirectory()) continue;
      const path = join(root, name);
      try {
        const childrenChangedAt = readdirSync(path).map((child) => statSync(join(path, child)).mtimeMs);
        const changedAt = statSync(path).mtimeMs;
        if (!isStaleAgyTempEntry({ name, isFolder: true, changedAt, childrenChangedAt }, cutOff)) continue;
        rmSync(path, { recursive: true, force: true });
        swept++;
      } catch {
        // What cannot be looked into may be in use.
      }
    }
    if (swept > 0) log.debug({ swept, root }, "swept stale agy session temp dirs on startup");
  } catch (error) {
    log.debug({ err: error }, "agy session temp dir startup sweep failed (non-fatal)");
  }
}
