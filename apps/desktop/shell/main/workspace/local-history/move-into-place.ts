import { existsSync, mkdirSync, readFileSync, rmdirSync, rmSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { atomicWriteFileSync, renameWithRetry } from "@tessary/desktop-agent";
import { z } from "zod";
import type { Logger } from "../../ground/logging/process-logger";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { BRIMEL_DIR, snapshotToLocalHistory } from "./local-history";

/** A file that waits in the workshop to take a place in the folder, or a place that becomes empty. Both are relative. */
const moveSchema = z.object({ path: z.string(), fresh: z.string().nullable() });
export type Move = z.infer<typeof moveSchema>;

/** Where a folder's files of another version are made ready. It lies on the folder's own disk, so that they only move. */
export const workshopOf = (folder: string): string => join(folder, BRIMEL_DIR, "restore");

const planOf = (folder: string): string => join(workshopOf(folder), "plan.json");
const formerOf = (folder: string, at: number): string => join(workshopOf(folder), `former-${at}`);

/**
 * Lets all files take their places, or none: when a place cannot be taken, such as that of a file that is open in
 * another program, everything goes back. Nothing else happens in between, and a crash is made good by
 * `finishInterruptedMoves`.
 */
export function moveIntoPlace(folder: string, moves: readonly Move[]): void {
  // Places become empty first: some disks take a name for the same one in other letter case.
  const plan = [...moves].sort((a, b) => Number(a.fresh !== null) - Number(b.fresh !== null));
  atomicWriteFileSync(planOf(folder), JSON.stringify(plan));
  const waysBack: (() => void)[] = [];
  const move = (from: string, to: string) => {
    mkdirSync(dirname(to), { recursive: true });
    renameWithRetry(from, to);
    waysBack.push(() => renameWithRetry(to, from));
  };
  try {
    for (const [at, { path, fresh }] of plan.entries()) {
      const place = join(folder, path);
      if (existsSync(place)) move(place, formerOf(folder, at));
      if (fresh !== null) move(join(workshopOf(folder), fresh), place);
    }
  } catch (error) {
    // Should a way back be barred as well, the plan stays, and the next start goes on with it.
    for (const goBack of waysBack.reverse()) goBack();
    rmSync(planOf(folder));
    throw error;
  }
  removeEmptiedFolders(folder, plan);
  rmSync(planOf(folder));
}

/**
 * To be called before a project's files are read or its versions changed. Folders above the project are looked at too: a
 * repository that holds more than the project switches branches as a whole.
 */
export function finishInterruptedMoves(projectDir: string, log: Logger): void {
  const folder = resolve(projectDir);
  if (dirname(folder) !== folder) finishInterruptedMoves(dirname(folder), log);
  if (!existsSync(planOf(folder))) return;
  try {
    const plan = z.array(moveSchema).parse(JSON.parse(readFileSync(planOf(folder), "utf8")));
    for (const [at, { path, fresh }] of plan.entries()) {
      const place = join(folder, path);
      assertWithinProject(folder, place);
      const prepared = fresh === null ? undefined : join(workshopOf(folder), fresh);
      const isDone = prepared ? !existsSync(prepared) : existsSync(formerOf(folder, at));
      if (isDone) continue;
      snapshotToLocalHistory(folder, place);
      if (prepared) {
        mkdirSync(dirname(place), { recursive: true });
        renameWithRetry(prepared, place);
      } else rmSync(place, { force: true });
    }
    removeEmptiedFolders(folder, plan);
    // Without its plan, what a crash leaves of the rest is never used.
    rmSync(planOf(folder));
    rmSync(workshopOf(folder), { recursive: true });
    log.info({ projectDir: folder }, "interrupted change of versions finished");
  } catch (err) {
    log.warn({ projectDir: folder, err }, "interrupted change of versions could not be finished");
  }
}

/** Keeps what a plan that could not be carried out still needs. */
export function clearWorkshop(folder: string): void {
  if (!existsSync(planOf(folder))) rmSync(workshopOf(folder), { recursive: true, force: true });
}

/** Versions know no empty folders. */
function removeEmptiedFolders(folder: string, plan: readonly Move[]): void {
  for (const { path } of plan.filter(({ fresh }) => fresh === null)) {
    try {
      for (let emptied = dirname(path); emptied !== "."; emptied = dirname(emptied)) rmdirSync(join(folder, emptied));
    } catch {
      // It holds something else, or is gone already.
    }
  }
}
