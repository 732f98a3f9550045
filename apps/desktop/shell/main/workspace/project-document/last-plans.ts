import { createHash } from "node:crypto";
import { constants, copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync } from "node:fs";
import { dirname, join } from "node:path";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";

export type LastPlans = ReturnType<typeof createLastPlans>;

/**
 * Each project document as it was saved here last. It lies in the author's home: what puts another one in its place while
 * the program does not run often brings the whole project folder, with its history.
 */
export function createLastPlans(home: string, log: Logger) {
  const copyOf = (file: string): string =>
    join(home, ".brimel", "last-plans", `${createHash("sha256").update(file).digest("hex").slice(0, 16)}.yaml`);

  return {
    keep(file: string): void {
      const copy = copyOf(file);
      try {
        const { atime, mtime } = statSync(file);
        mkdirSync(dirname(copy), { recursive: true });
        rmSync(copy, { force: true });
        copyFileSync(file, copy, constants.COPYFILE_FICLONE);
        utimesSync(copy, atime, mtime);
      } catch (error) {
        log.warn({ file, err: errorMessage(error) }, "the plan that was just saved has no copy");
      }
    },

    forget: (file: string): void => rmSync(copyOf(file), { force: true }),

    /** The copy, where the file holds something else by now or is gone. */
    findReplaced(file: string): string | undefined {
      const copy = copyOf(file);
      if (!existsSync(copy)) return undefined;
      const kept = statSync(copy);
      const present = statSync(file, { throwIfNoEntry: false });
      if (present?.size !== kept.size) return copy;
      const isAsSaved = Math.abs(present.mtimeMs - kept.mtimeMs) < 1 || readFileSync(file).equals(readFileSync(copy));
      return isAsSaved ? undefined : copy;
    },
  };
}
