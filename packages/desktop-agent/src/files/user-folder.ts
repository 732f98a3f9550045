import { homedir } from "node:os";
import { join } from "node:path";

/** What belongs to the author and not to one project. */
export function getUserBrimelDir(): string {
  return join(homedir(), ".brimel");
}
