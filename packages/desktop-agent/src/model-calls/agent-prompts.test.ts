/*
 * Checks how a role's prompt file is read and cached, how templates are filled in, and when a task
 * gets the note about the book's language. The prompts folder is module state, so each test starts
 * from a temporary one and the default is put back at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, it, vi } from "vitest";
import { logger } from "../runs/logger";
import { DEFAULT_PROMPTS_DIR, loadAgentPrompt, renderTask, renderTemplate, setPromptsBaseDir } from "./agent-prompts";

const folder = mkdtempSync(join(tmpdir(), "prompts-"));
const warn = vi.spyOn(logger, "warn").mockReturnValue(undefined);
// Setting the folder also empties the prompt cache, so no test sees another's prompts.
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
  // The file starts with a byte order mark, which must not become part of the first field's name.
  writeFileSync(join(folder, "route-agent.yaml"), "\uFEFFsystem: |\n  你是编辑\nuser: 审读 {{chapter}}\n");
  const prompt = { system: "你是编辑\n", userTemplate: "审读 {{chapter}}" };
  expect(await loadAgentPrompt("route-agent")).toEqual(prompt);
  // With the file gone, only the cache can still give the prompt.
  rmSync(join(folder, "route-agent.yaml"));
  expect(await loadAgentPrompt("route-agent")).toEqual(prompt);

  for (const [role, text] of Object.entries({ list: "- system", broken: "system: [", empty: "" })) {
    writeFileSync(join(folder, `${role}.yaml`), text);
    expect(await loadAgentPrompt(role)).toEqual(nothing);
  }
});

it("fills in a template without looking through what it filled in", () => {
  // The value holds a placeholder and "$&", which a plain replacement string would expand.
  // toString is inherited, not given, so it counts as missing.
  const template = "{{chapter}}|{{missing}}|{{none}}|{ chapter }|{{not-a-name}}|{{toString}}";
  expect(renderTemplate(template, { chapter: "他写下 {{none}} $&", none: null })).toBe(
    "他写下 {{none}} $&|||{ chapter }|{{not-a-name}}|",
  );
  expect(warn.mock.calls.map(([entry]) => entry)).toEqual([{ name: "missing" }, { name: "toString" }]);
});

it.each([
  ["", true],
  ['[{"id":"ep-1","title":"The Bell","summary":"船靠了岸，没有人下来。","cast":["贺四","柳三娘"]}]', true],
  ["【题材】Mystery\n【上一章】The tide had gone out. Old Tom shipped his oars and said nothing for a while.", false],
  ["【上一章】Прилив ушёл за третий камень, и старик долго молчал.", false],
  ["【上一章】潮が引いて、老人はしばらく黙っていた。", false],
])("asks for the language of the book: %s", (materials, isChinese) => {
  // The long Chinese guide would outweigh any of these materials if it were counted. In the
  // Russian case 3 Han characters stand against 8 spaced words times 3, so the note is added.
  const task = renderTask("写下一章。{{materials}}{{craftGuide}}", { materials, craftGuide: "先抑后扬。".repeat(99) });
  expect(task.includes("不是用中文写的")).toBe(!isChinese);
});
