/*
 * Checks on a real temporary folder that agents read prompts from the resources once a folder for
 * them exists there, and that the default stays in force until then.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DEFAULT_PROMPTS_DIR, resolvePromptsDir, setPromptsBaseDir } from "@tessary/desktop-agent";
import { afterEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { wireAgentPromptsDir } from "./agent-prompts-dir";

const resourcesDir = mkdtempSync(join(tmpdir(), "resources-"));
afterEach(() => {
  // The prompts folder is a setting of the agent package as a whole, so it would outlast this
  // test.
  setPromptsBaseDir(DEFAULT_PROMPTS_DIR);
  rmSync(resourcesDir, { recursive: true });
});

it("points the agents at the prompts among the resources, and changes nothing when there are none", () => {
  const { log, entries } = createRecordedLog();
  wireAgentPromptsDir({ resourcesDir }, log);
  expect(resolvePromptsDir()).toBe(DEFAULT_PROMPTS_DIR);
  expect(entries).toMatchObject([{ candidates: [join(resourcesDir, "prompts"), expect.any(String)] }]);

  mkdirSync(join(resourcesDir, "prompts"));
  wireAgentPromptsDir({ resourcesDir }, log);
  expect(resolvePromptsDir()).toBe(join(resourcesDir, "prompts"));
});
