import { join } from "node:path";
import { afterAll, beforeAll } from "vitest";
import { DEFAULT_PROMPTS_DIR, setPromptsBaseDir } from "../../packages/desktop-agent/src/model-calls/agent-prompts";

/** The roles of this test file are told what the shipped prompt files say. */
export function useShippedPrompts(): void {
  beforeAll(() => setPromptsBaseDir(join(import.meta.dirname, "../../apps/desktop/resources/prompts")));
  afterAll(() => setPromptsBaseDir(DEFAULT_PROMPTS_DIR));
}
