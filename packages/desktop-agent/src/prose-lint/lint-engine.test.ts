/*
 * Checks that the shared engine is cached after a successful load and that a failed load is not.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { logger } from "../runs/logger";
import { getLintEngine } from "./lint-engine";
import { DEFAULT_RULESETS_ROOT, setRulesetsRoot } from "./rules/ruleset-files";

beforeEach(() => {
  logger.level = "silent";
});
afterEach(() => setRulesetsRoot(DEFAULT_RULESETS_ROOT));

it("is loaded once for everybody, and again only after a failure", async () => {
  const error = vi.spyOn(logger, "error");
  setRulesetsRoot("/nowhere");
  expect(await Promise.all([getLintEngine(), getLintEngine()])).toEqual([undefined, undefined]);
  expect(await getLintEngine()).toBeUndefined();
  // The two simultaneous calls shared one failing load, and the third call started another, hence
  // two errors.
  expect(error).toHaveBeenCalledTimes(2);

  setRulesetsRoot(DEFAULT_RULESETS_ROOT);
  const engine = await getLintEngine();
  expect(engine?.registry.activeRules).toBeGreaterThan(0);
  // The bad root goes unnoticed because the cached engine is returned without reading files.
  setRulesetsRoot("/nowhere");
  expect(await getLintEngine()).toBe(engine);
});
