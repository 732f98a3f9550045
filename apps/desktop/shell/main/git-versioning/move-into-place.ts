import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { atomicWriteFileSync, renameWithRetry } from "@tessary/desktop-agent";
import { z } from "zod";
import { BRIMEL_DIR, snapshotToLocalHistory } from "../local-history/local-history";
import type { Logger } from "../logging/process-logger";
import { assertWithinProject } from "../path-safety/containment";

/** A file that waits to take a place in the project, or a place that becomes empty. Both are relative. */
const moveSchema = z.object({ path: z.string(), fresh: z.string().nullable() });
export type Move = z.infer<typeof moveSchema>;

/** Where a project's files of another version are made ready. It lies on the project's own disk, so that they only move. */
export const workshopOf = (projectDir: string): string => join(projectDir, BRIMEL_DIR, "restore");

const planOf = (projectDir: string): string => join(workshopOf(projectDir), "plan.json");

/**
 * Lets all files take their places, or none: when a place cannot be taken, such as that of a file that is open in
 * another program, everything goes back. Nothing else happens in between, and a crash is made good by
 * `finishInterruptedMoves`.
 */
export function moveIntoPlace(projectDir: string, moves: readonly Move[]): void {
  atomicWriteFileSync(planOf(projectDir), JSON.stringify(moves));
  const waysBack: (() => void)[] = [];
  try {
    for (const [at, { path, fresh }] of moves.entries()) {
      const place = join(projectDir, path);
      const former = join(workshopOf(projectDir), `former-${at}`);
      if (existsSync(place)) {
        renameWithRetry(place, former);
        waysBack.push(() => renameWithRetry(former, place));
      } else {
        waysBack.push(() => rmSync(place, { force: true }));
      }
      if (fresh !== null) takePlace(projectDir, fresh, place);
    }
  } catch (error) {
    for (const goBack of waysBack.reverse()) goBack();
    throw error;
  } finally {
    rmSync(planOf(projectDir));
  }
}

/** To be called before a project's files are read. */
export function finishInterruptedMoves(projectDir: string, log: Logger): void {
  const plan = planOf(projectDir);
  if (!existsSync(plan)) return;
  try {
    for (const { path, fresh } of z.array(moveSchema).parse(JSON.parse(readFileSync(plan, "utf8")))) {
      const place = join(projectDir, path);
      assertWithinProject(projectDir, place);
      if (fresh !== null && !existsSync(join(workshopOf(projectDir), fresh))) continue;
      snapshotToLocalHistory(projectDir, place);
      if (fresh === null) rmSync(place, { force: true });
      else takePlace(projectDir, fresh, place);
    }
    rmSync(workshopOf(projectDir), { recursive: true });
    log.info({ projectDir }, "interrupted restore finished");
  } catch (err) {
    log.warn({ projectDir, err }, "interrupted restore could not be finished");
  }
}

function takePlace(projectDir: string, fresh: string, place: string): void {
  mkdirSync(dirname(place), { recursive: true });
  renameWithRetry(join(workshopOf(projectDir), fresh), place);
}
