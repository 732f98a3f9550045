import { existsSync } from "node:fs";

/** A moment as part of a file name, in UTC. Such names sort by time, and every file system takes them. */
export function fileStamp(moment = new Date()): string {
  return moment.toISOString().replace(/[:.]/g, "-");
}

/** Two files of one millisecond would replace each other, so the later one takes the next free moment. */
export function unusedStampedPath(pathWith: (stamp: string) => string): string {
  for (let moment = Date.now(); ; moment++) {
    const path = pathWith(fileStamp(new Date(moment)));
    if (!existsSync(path)) return path;
  }
}
