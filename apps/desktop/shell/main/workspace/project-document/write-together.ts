import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { atomicWriteFileSync, renameWithRetry } from "@tessary/desktop-agent";
import { z } from "zod";
import type { Logger } from "../../ground/logging/process-logger";
import { assertWithinProject } from "../../ground/path-safety/containment";
import { BRIMEL_DIR, ensureHistoryBase } from "../local-history/local-history";

/** A text on its way into a file of the project, named relative to the project folder. */
export interface FileText {
  path: string;
  text: string | Uint8Array;
}

/** In the order of the prepared files, each with the fingerprint of what it replaces; null when there was no file. */
const planSchema = z.array(z.object({ path: z.string(), former: z.string().nullable() }));

/**
 * Writes several files that are only right together, such as a chapter and the document that tells about it. They are
 * first made ready in a folder of their own: once their plan stands, the next load finishes whatever a crash interrupts.
 * A write that is refused, such as on a full disk, leaves all files as they were.
 */
export function writeTogether(projectDir: string, files: readonly FileText[]): void {
  const [only, second] = files;
  if (only && !second) {
    const file = join(projectDir, only.path);
    mkdirSync(dirname(file), { recursive: true });
    atomicWriteFileSync(file, only.text);
    return;
  }
  const formers = files.map(({ path }) => readIfThere(join(projectDir, path)));
  ensureHistoryBase(projectDir);
  const workshop = workshopOf(projectDir);
  rmSync(workshop, { recursive: true, force: true });
  mkdirSync(workshop);
  let written = 0;
  try {
    for (const [at, { text }] of files.entries()) atomicWriteFileSync(preparedFile(projectDir, at), text);
    const plan = files.map(({ path }, at) => ({ path, former: fingerprint(formers[at]) }));
    atomicWriteFileSync(planOf(projectDir), JSON.stringify(plan));
    for (const { path } of files) {
      takePlace(projectDir, written, path);
      written++;
    }
  } catch (error) {
    for (const [at, { path }] of files.slice(0, written).entries()) putBack(projectDir, at, path, formers[at]);
    // The plan first: without it, what a crash leaves of the rest is never used.
    rmSync(planOf(projectDir), { force: true });
    rmSync(workshop, { recursive: true, force: true });
    throw error;
  }
  // All files are in their places: a program that looks into the folder must not make this a failed save.
  rmSync(workshop, { recursive: true, maxRetries: 3 });
}

/** To be called before the project's files are read. What the author has changed since the crash stays. */
export function finishInterruptedWrite(projectDir: string, log: Logger): void {
  if (!existsSync(planOf(projectDir))) return;
  try {
    const plan = planSchema.parse(JSON.parse(readFileSync(planOf(projectDir), "utf8")));
    for (const [at, { path, former }] of plan.entries()) {
      const file = join(projectDir, path);
      assertWithinProject(projectDir, file);
      const isWaiting = existsSync(preparedFile(projectDir, at)) && fingerprint(readIfThere(file)) === former;
      if (isWaiting) takePlace(projectDir, at, path);
    }
    rmSync(workshopOf(projectDir), { recursive: true });
    log.info({ projectDir }, "interrupted save finished");
  } catch (err) {
    log.warn({ projectDir, err }, "interrupted save could not be finished");
  }
}

const workshopOf = (projectDir: string): string => join(projectDir, BRIMEL_DIR, "unfinished-save");
const planOf = (projectDir: string): string => join(workshopOf(projectDir), "plan.json");
const preparedFile = (projectDir: string, at: number): string => join(workshopOf(projectDir), `prepared-${at}`);

function takePlace(projectDir: string, at: number, path: string): void {
  const file = join(projectDir, path);
  mkdirSync(dirname(file), { recursive: true });
  renameWithRetry(preparedFile(projectDir, at), file);
}

/** The new file is made ready once more before it goes: if the way back is cut short, the next load goes on instead. */
function putBack(projectDir: string, at: number, path: string, former: Uint8Array | undefined): void {
  const file = join(projectDir, path);
  atomicWriteFileSync(preparedFile(projectDir, at), readFileSync(file));
  if (former) atomicWriteFileSync(file, former);
  else rmSync(file);
}

function readIfThere(file: string): Uint8Array | undefined {
  return existsSync(file) ? readFileSync(file) : undefined;
}

function fingerprint(bytes: Uint8Array | undefined): string | null {
  return bytes ? createHash("sha256").update(bytes).digest("hex") : null;
}
