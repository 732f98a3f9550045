import { errorMessage } from "@tessary/shared-contracts";
import { logger } from "../runs/logger";
import { createEngine, type LintEngine } from "./engine";
import { defaultLintConfig, type LintConfig } from "./rules/lint-configuration";
import { loadRules } from "./rules/load-rulesets";

let shared: Promise<LintEngine | undefined> | undefined;

/** The one engine of the process, read on first use. Undefined when its rules cannot be loaded; the next call tries again. */
export function getLintEngine(): Promise<LintEngine | undefined> {
  shared ??= loadLintEngine().then((engine) => {
    if (!engine) shared = undefined;
    return engine;
  });
  return shared;
}

export async function loadLintEngine(config: LintConfig = defaultLintConfig()): Promise<LintEngine | undefined> {
  try {
    return createEngine(await loadRules(config));
  } catch (error) {
    logger.error(
      { err: errorMessage(error), rulesets: config.rulesets },
      "lintEngine: rulesets load failed → null engine (degraded; next getLintEngine call retries)",
    );
    return undefined;
  }
}
