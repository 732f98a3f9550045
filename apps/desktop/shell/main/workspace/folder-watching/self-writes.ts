import { resolve } from "node:path";

const MARK_LIFETIME_MS = 2000;
/** Marks whose change is never reported would pile up; beyond this many, those that have run out are removed. */
const MARKS_BEFORE_CLEANING = 64;

/** Tells the echo of the application's own saves from edits made outside of it. */
export function createSelfWrites() {
  const expiryByFile = new Map<string, number>();

  return {
    /** To be called right before the application writes the file. */
    registerSelfWrite(fullPath: string): void {
      const now = Date.now();
      expiryByFile.set(resolve(fullPath), now + MARK_LIFETIME_MS);
      if (expiryByFile.size <= MARKS_BEFORE_CLEANING) return;
      for (const [file, expiry] of expiryByFile) if (expiry < now) expiryByFile.delete(file);
    },

    /** Uses the mark up: one write silences one reported change. */
    isSelfWrite(fullPath: string): boolean {
      const file = resolve(fullPath);
      const expiry = expiryByFile.get(file);
      expiryByFile.delete(file);
      return expiry !== undefined && Date.now() <= expiry;
    },
  };
}
