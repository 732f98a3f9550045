/*
 * Runs the skill tools against a real runtime and real skill folders on disk. Each test gets a
 * fresh runtime, writes the skills it needs into the project, and calls the tools by id with a
 * context bound to the leader's session.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import type { ToolContext } from "../contracts/tool";
import { skillTools } from "./skill-tools";

let agents: AgentRuntimeInTest;
let context: ToolContext;
beforeEach(() => {
  agents = startAgentRuntime();
  const { projectPath, leader, runtime } = agents;
  context = { projectPath, sessionId: leader.id, abort: new AbortController().signal, skillExecutor: runtime };
});
afterEach(() => agents.close());

/**
 * Writes a skill with its header and one line of instructions. Extra files are given by path from
 * the skill's folder; only the references folder is made beforehand, so they must lie there or at
 * the top.
 */
function addSkill(name: string, files: Record<string, string> = {}) {
  const folder = join(agents.projectPath, ".brimel", "skills", name);
  mkdirSync(join(folder, "references"), { recursive: true });
  const header = `---\nname: ${name}\ndescription: 改稿\nallowed-tools: [read_file]\n---\n`;
  for (const [path, text] of Object.entries({ "SKILL.md": `${header}照清单改。`, ...files })) {
    writeFileSync(join(folder, path), text);
  }
}
const call = async (toolId: string, parameters: object, given = context) =>
  skillTools.find(({ id }) => id === toolId)?.execute(parameters, given);

it("loads a skill, or says which there are", async () => {
  expect((await call("skill", {}))?.output).toContain("no skills are currently loaded");
  // No skill exists yet, so there are no names to offer and the plain failure is told.
  expect((await call("skill", { name: "polish" }))?.output).toBe(
    'Skill "polish" failed to load: skill "polish" not found',
  );
  // The folder appears after the runtime has started, so a lookup must find skills added later.
  addSkill("polish");
  expect(await call("skill", { name: "polish" })).toMatchObject({
    title: "skill: polish",
    output: expect.stringContaining("照清单改。"),
    metadata: { activeSkill: { name: "polish", allowedTools: ["read_file"] } },
  });
  expect(await call("skill", { name: "polsh" })).toMatchObject({
    output: expect.stringMatching(/^Skill "polsh" was not found\.\n\n.*\n- polish\n/),
    metadata: { ok: false },
  });
  // An empty name passes the schema and is treated like a missing one.
  expect(await call("skill", { name: "" })).toMatchObject({
    title: "skill: discover",
    output: expect.stringContaining("\n- polish\n"),
  });
  expect((await call("skill", { name: "polish" }, { ...context, skillExecutor: undefined }))?.output).toContain(
    "unavailable",
  );
});

it("reads what a skill registers, however the path is written, and nothing else", async () => {
  addSkill("bare");
  expect((await call("skill_resource_list", { skill: "bare" }))?.output).toBe("(no resources)");
  // The second file lies beside SKILL.md, not under references, and so is missing from the list.
  addSkill("polish", { "references/a.md": "清单\r\n", "notes.md": "私事" });
  expect((await call("skill_resource_list", { skill: "polish" }))?.output).toBe("- references/a.md");

  const read = (path: string) => call("skill_resource_read", { skill: "polish", path });
  // Three spellings of one file: plain, with a backslash, and with steps that cancel out.
  for (const path of ["references/a.md", "references\\a.md", "references/../references/./a.md"]) {
    // The title shows the same path for each spelling, and the Windows line ending survives the
    // reading.
    expect(await read(path)).toEqual({ title: "skill_resource_read: polish/references/a.md", output: "清单\r\n" });
  }
  const outside = join(agents.projectPath, ".brimel", "skills", "polish", "references", "a.md");
  // The third path leads back to a registered file and the fourth is that file's absolute path,
  // yet both are refused for their form. The last two lie inside the skill but are not registered.
  for (const path of ["..", "../x.md", "../polish/references/a.md", outside, "notes.md", "SKILL.md"]) {
    await expect(read(path)).rejects.toThrow(`"${path}" is not a registered resource for skill "polish"`);
  }
  await expect(call("skill_resource_list", { skill: "gone" })).rejects.toThrow('skill "gone" not found');
  // A missing argument is answered with an error text, whereas an unknown skill or path rejects
  // the call.
  expect((await call("skill_resource_read", { skill: "polish" }))?.output).toMatch(/^Error: /);
});
