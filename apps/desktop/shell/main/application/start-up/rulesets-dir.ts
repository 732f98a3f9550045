import { existsSync } from "node:fs";
import { join } from "node:path";
import { setRulesetsRoot } from "@tessary/desktop-agent";

/** The rules for prose lie beside the built main process. Without them there the agents read their sources. */
export function wireRulesetsDir(): void {
  const built = join(import.meta.dirname, "..", "rulesets");
  if (existsSync(built)) setRulesetsRoot(built);
}
