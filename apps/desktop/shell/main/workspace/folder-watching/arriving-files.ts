import { closeSync, openSync, readSync, type Stats, statSync } from "node:fs";
import { resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { followWrittenFiles, readRegularFileSync } from "@tessary/desktop-agent";
import { LONG_FILE_BYTES, readSharedFile } from "../../ground/text-thread/shared-text";
import { stateOf } from "./watch-tree";

/** A program that writes a file bit by bit may rest this long between two of them. */
export const LONGEST_REST_MS = 3000;
const LOOK_AGAIN_MS = 250;
/** Whoever waits for a text hears by then that there is none yet. */
const LONGEST_WAIT_MS = 2 * LONGEST_REST_MS;

export type ArrivingFiles = ReturnType<typeof createArrivingFiles>;

/**
 * Tells which files another program is still writing: what can be read of them is not the truth yet. Only files that were
 * known whole before can be told from finished ones.
 */
export function createArrivingFiles(longestRestMs = LONGEST_REST_MS) {
  /** As they were last read whole, or written by this application. */
  const whole = new Map<string, { size: number; state: string }>();
  /**
   * When it was seen that other programs have changed or lengthened a file, by a clock that nobody sets. The file's own
   * times may come from another one.
   */
  const changes = new Map<string, { size: number; seenAt: number }>();

  const noteWhole = (path: string, stats: Stats): void => {
    const file = resolve(path);
    whole.set(file, { size: stats.size, state: stateOf(stats) });
    changes.delete(file);
  };
  followWrittenFiles((path) => {
    if (!whole.has(resolve(path))) return;
    try {
      noteWhole(path, statSync(path));
    } catch {
      // It is gone already.
    }
  });

  /** A program that writes the whole file again every second must not keep everybody waiting. */
  const isMoreExpected = (file: string, size: number): boolean => {
    const known = changes.get(file);
    const change = known && size <= known.size ? known : { size, seenAt: performance.now() };
    changes.set(file, change);
    return performance.now() - change.seenAt < longestRestMs;
  };

  /** `stats`: none for a file that is gone. `isDamaged` is asked about one that is no shorter than before. */
  const isArriving = (path: string, stats: Stats | undefined, isDamaged: () => boolean = () => false): boolean => {
    const file = resolve(path);
    const former = whole.get(file);
    const size = stats?.size ?? 0;
    if (!former || (stats && stateOf(stats) === former.state) || !isMoreExpected(file, size)) return false;
    return size < former.size || isDamaged();
  };

  return {
    noteWhole,
    isArriving,

    /** The same for a file that nobody has read yet, when its text is known to close with a line end. */
    isCutOff(path: string, { size }: Stats): boolean {
      const file = resolve(path);
      return !whole.has(file) && !endsWithLineFeed(file, size) && isMoreExpected(file, size);
    },

    /** The content of a file, once it is there as a whole; a long one for a text thread. Throws when that takes too long. */
    async readWhole(path: string): Promise<Buffer> {
      for (let waited = 0; waited < LONGEST_WAIT_MS; waited += LOOK_AGAIN_MS) {
        const stats = statSync(path);
        if (!isArriving(path, stats)) {
          const bytes = stats.size > LONG_FILE_BYTES ? await readSharedFile(path) : readRegularFileSync(path);
          // It may have been emptied in between.
          if (bytes.length >= stats.size) {
            noteWhole(path, stats);
            return bytes;
          }
        }
        await pause(LOOK_AGAIN_MS);
      }
      throw new Error(`Another program is still writing the file: ${path}`);
    },

    /** Asks again and again, until the answer is yes. */
    async untilWhole(isWhole: () => Promise<boolean>): Promise<void> {
      while (!(await isWhole())) await pause(LOOK_AGAIN_MS);
    },
  };
}

function endsWithLineFeed(file: string, size: number): boolean {
  const last = Buffer.alloc(1);
  const descriptor = openSync(file, "r");
  try {
    return size > 0 && readSync(descriptor, last, 0, 1, size - 1) === 1 && last.toString() === "\n";
  } finally {
    closeSync(descriptor);
  }
}
