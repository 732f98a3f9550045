import { mkdtempSync, rmSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

export interface TemporaryProfile {
  dir: string;
  /** Once its browser has ended. What cannot be removed is left to the system, which clears its temporary folder. */
  remove(): Promise<void>;
}

const REMOVAL = { recursive: true, force: true, maxRetries: 5 };

/** A profile that is gone when our process is, whatever its browser is doing then. */
export function makeTemporaryProfile(prefix: string, killBrowser: () => void): TemporaryProfile {
  const dir = mkdtempSync(join(tmpdir(), prefix));
  const leaveNothing = () => {
    killBrowser();
    try {
      rmSync(dir, REMOVAL);
    } catch {
      // An error here would turn our own good end into a failure.
    }
  };
  process.once("exit", leaveNothing);
  return {
    dir,
    async remove() {
      process.off("exit", leaveNothing);
      await rm(dir, REMOVAL).catch(() => undefined);
    },
  };
}
