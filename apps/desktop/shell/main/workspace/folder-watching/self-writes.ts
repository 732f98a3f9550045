import { lstatSync } from "node:fs";
import { resolve } from "node:path";
import { stateOf } from "./watch-tree";

const MARK_LIFETIME_MS = 2000;
/** Marks whose change is never reported would pile up; beyond this many, those that have run out are removed. */
const MARKS_BEFORE_CLEANING = 64;

/** Tells the echo of the application's own saves from edits made outside of it. */
export function createSelfWrites() {
  const marks = new Map<string, { state: string; expiry: number }>();

  return {
    /** To be called right before `written`, which holds the new text, takes the place of the file. */
    registerSelfWrite(fullPath: string, written: string): void {
      const now = Date.now();
      marks.set(resolve(fullPath), { state: stateOf(lstatSync(written)), expiry: now + MARK_LIFETIME_MS });
      if (marks.size <= MARKS_BEFORE_CLEANING) return;
      for (const [file, { expiry }] of marks) if (expiry < now) marks.delete(file);
    },

    /**
     * Whether the file still is what was written: an edit made right after a save must not pass for its echo. Uses the mark
     * up, so one write silences one reported change.
     */
    isSelfWrite(fullPath: string): boolean {
      const file = resolve(fullPath);
      const mark = marks.get(file);
      marks.delete(file);
      if (!mark || Date.now() > mark.expiry) return false;
      const stats = lstatSync(file, { throwIfNoEntry: false });
      return stats !== undefined && stateOf(stats) === mark.state;
    },
  };
}
