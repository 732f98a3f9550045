import { existsSync } from "node:fs";
import { join } from "node:path";
import { setPromptsBaseDir } from "@tessary/desktop-agent";
import type { AppFacts } from "@tessary/desktop-host";
import type { Logger } from "../../ground/logging/process-logger";

/** Tells the agents where the instructions for their roles lie: among the resources, or with their sources. */
export function wireAgentPromptsDir({ resourcesDir }: Pick<AppFacts, "resourcesDir">, log: Logger): void {
  const sources = join(resourcesDir, "..", "..", "..", "packages", "desktop-agent");
  const candidates = [resourcesDir, sources].map((folder) => join(folder, "prompts"));
  const dir = candidates.find((candidate) => existsSync(candidate));
  if (dir === undefined) {
    log.warn({ candidates }, "agent prompts base dir not found — yaml contracts degrade to empty");
    return;
  }
  setPromptsBaseDir(dir);
  log.info({ dir }, "agent prompts base dir wired");
}
