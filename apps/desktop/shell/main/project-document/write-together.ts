import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import { z } from "zod";
import { BRIMEL_DIR, ensureHistoryBase } from "../local-history/local-history";
import type { Logger } from "../logging/process-logger";
import { assertWithinProject } from "../path-safety/containment";

/** A text on its way into a file of the project, named relative to the project folder. */
export interface FileText {
  path: string;
  text: string;
}

/** Each text with the fingerprint of what the file held before; null when there was no file. */
const intentSchema = z.array(z.object({ path: z.string(), text: z.string(), former: z.string().nullable() }));

/**
 * Writes several files that are only right together, such as a chapter and the document that tells about it. Their texts
 * are first kept in one file of their own: once that stands, the next load finishes whatever a crash interrupts. A
 * write that is refused, such as on a full disk, leaves all files as they were.
 */
export function writeTogether(projectDir: string, files: readonly FileText[]): void {
  const [only, second] = files;
  if (only && !second) {
    writeText(projectDir, only);
    return;
  }
  const formers = files.map(({ path }) => readIfThere(join(projectDir, path)));
  const intent = files.map((file, at) => ({ ...file, former: fingerprint(formers[at]) }));
  ensureHistoryBase(projectDir);
  atomicWriteFileSync(intentFile(projectDir), JSON.stringify(intent));

  let written = 0;
  try {
    for (const file of files) {
      writeText(projectDir, file);
      written++;
    }
  } catch (error) {
    for (const [at, { path }] of files.slice(0, written).entries()) putBack(join(projectDir, path), formers[at]);
    rmSync(intentFile(projectDir));
    throw error;
  }
  rmSync(intentFile(projectDir), { force: true });
}

/** To be called before the project's files are read. What the author has changed since the crash stays. */
export function finishInterruptedWrite(projectDir: string, log: Logger): void {
  const file = intentFile(projectDir);
  if (!existsSync(file)) return;
  try {
    for (const { former, ...intended } of intentSchema.parse(JSON.parse(readFileSync(file, "utf8")))) {
      const target = join(projectDir, intended.path);
      assertWithinProject(projectDir, target);
      if (fingerprint(readIfThere(target)) === former) writeText(projectDir, intended);
    }
    rmSync(file);
    log.info({ projectDir }, "interrupted save finished");
  } catch (err) {
    log.warn({ projectDir, err }, "interrupted save could not be finished");
  }
}

function intentFile(projectDir: string): string {
  return join(projectDir, BRIMEL_DIR, "unfinished-save.json");
}

function writeText(projectDir: string, { path, text }: FileText): void {
  const file = join(projectDir, path);
  mkdirSync(dirname(file), { recursive: true });
  atomicWriteFileSync(file, text);
}

function putBack(file: string, former: Uint8Array | undefined): void {
  if (former) atomicWriteFileSync(file, former);
  else rmSync(file);
}

function readIfThere(file: string): Uint8Array | undefined {
  return existsSync(file) ? readFileSync(file) : undefined;
}

function fingerprint(bytes: Uint8Array | undefined): string | null {
  return bytes ? createHash("sha256").update(bytes).digest("hex") : null;
}
