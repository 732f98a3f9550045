import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

let logsDir: string | undefined;

export function getLogsDir(): string {
  if (logsDir === undefined) {
    // Kept even when the folder cannot be made, since messages to the author name it.
    logsDir = process.env.BRIMEL_LOG_DIR || join(homedir(), ".brimel", "logs");
    mkdirSync(logsDir, { recursive: true });
  }
  return logsDir;
}
