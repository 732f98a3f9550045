import { linkSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { atomicWriteFileSync, readRegularFileSync } from "@tessary/desktop-agent";
import { unusedStampedPath } from "../../ground/path-safety/free-name";

export type Quarantine = ReturnType<typeof createQuarantine>;

/** Keeps damaged files, so that nothing the author wrote is lost with them. Both ways answer null when all else failed. */
export function createQuarantine(home: string) {
  const rootDir = process.env.BRIMEL_QUARANTINE_ROOT ?? join(home, ".brimel", "quarantine");
  const inQuarantine = (file: string) => join(rootDir, basename(dirname(file)), basename(file));

  return {
    /** Takes the file away from its place and answers where it lies now. */
    backupCorruptFile: (file: string): string | null =>
      firstThatWorks(file, [
        [inQuarantine(file), renameSync],
        [inQuarantine(file), copyAndDelete],
        [file, renameSync],
      ]),

    /** Leaves the file in its place, which a readable one takes over next. */
    copyCorruptFile: (file: string): string | null =>
      firstThatWorks(file, [
        // Another program may still be writing the file: then the rest of it goes there.
        [inQuarantine(file), linkSync],
        [inQuarantine(file), copy],
        [file, copy],
      ]),
  };
}

type Way = [target: string, bring: (from: string, to: string) => void];

function firstThatWorks(file: string, ways: readonly Way[]): string | null {
  for (const [target, bring] of ways) {
    try {
      mkdirSync(dirname(target), { recursive: true });
      const backup = unusedStampedPath((stamp) => `${target}.corrupt-${stamp}`);
      bring(file, backup);
      return backup;
    } catch {
      // Another disk, a full one, or a file that another program holds: the next way may do.
    }
  }
  return null;
}

function copy(from: string, to: string): void {
  atomicWriteFileSync(to, readRegularFileSync(from));
}

function copyAndDelete(from: string, to: string): void {
  copy(from, to);
  try {
    rmSync(from);
  } catch (error) {
    rmSync(to, { force: true });
    throw error;
  }
}
