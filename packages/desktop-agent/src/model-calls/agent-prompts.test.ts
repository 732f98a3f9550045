import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, it, vi } from "vitest";
import { logger } from "../runs/logger";
import { DEFAULT_PROMPTS_DIR, loadAgentPrompt, renderTemplate, setPromptsBaseDir } from "./agent-prompts";

const folder = mkdtempSync(join(tmpdir(), "prompts-"));
const warn = vi.spyOn(logger, "warn").mockReturnValue(undefined);
beforeEach(() => {
  warn.mockClear();
  setPromptsBaseDir(folder);
});
afterAll(() => {
  setPromptsBaseDir(DEFAULT_PROMPTS_DIR);
  rmSync(folder, { recursive: true });
});

it("reads a role's prompts once, and looks again for a file that was missing", async () => {
  const nothing = { system: "", userTemplate: "" };
  expect(await loadAgentPrompt("route-agent")).toEqual(nothing);
  writeFileSync(join(folder, "route-agent.yaml"), "\uFEFFsystem: |\n  你是编辑\nuser: 审读 {{chapter}}\n");
  const prompt = { system: "你是编辑\n", userTemplate: "审读 {{chapter}}" };
  expect(await loadAgentPrompt("route-agent")).toEqual(prompt);
  rmSync(join(folder, "route-agent.yaml"));
  expect(await loadAgentPrompt("route-agent")).toEqual(prompt);

  for (const [role, text] of Object.entries({ list: "- system", broken: "system: [", empty: "" })) {
    writeFileSync(join(folder, `${role}.yaml`), text);
    expect(await loadAgentPrompt(role)).toEqual(nothing);
  }
});

it("fills in a template without looking through what it filled in", () => {
  const template = "{{chapter}}|{{missing}}|{{none}}|{ chapter }|{{not-a-name}}|{{toString}}";
  expect(renderTemplate(template, { chapter: "他写下 {{none}} $&", none: null })).toBe(
    "他写下 {{none}} $&|||{ chapter }|{{not-a-name}}|",
  );
  expect(warn.mock.calls.map(([entry]) => entry)).toEqual([{ name: "missing" }, { name: "toString" }]);
});
