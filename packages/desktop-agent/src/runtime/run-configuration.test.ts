/*
 * Builds the leader's configuration for a temporary project and compares the prompt text and tool
 * ids exactly, changing files between calls to see what each one alters. The tool registry is
 * shared by the whole module, while the project folder and the session are made anew for each
 * test. The last test checks the project tree, which is no part of the configuration's prompt.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { AgentSession } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { z } from "zod";
import { getProjectTree } from "../files/project-tree";
import { buildInteractionCapabilitySegment } from "../leader-context/capability-segment";
import { toolRegistry } from "../tools/tool-registry";
import { DEFAULT_TESSARY_PROMPT } from "./default-prompt";
import { buildMainRunConfig } from "./run-configuration";

let projectPath: string;
let session: AgentSession;
beforeEach(() => {
  projectPath = mkdtempSync(join(tmpdir(), "leader-"));
  // Node takes the home folder from HOME, or from USERPROFILE on Windows. Both point into the
  // temporary project, so that files in the real home cannot affect the result.
  vi.stubEnv("HOME", projectPath);
  vi.stubEnv("USERPROFILE", projectPath);
  session = { projectPath, agentName: "writer", behaviorMode: "normal", permissionMode: "suggest" } as AgentSession;
  for (const id of ["read_file", "search", "write_file"]) {
    toolRegistry.register({
      id,
      class: "read",
      description: id,
      parameters: z.object({}),
      // Building a configuration only lists tools, so a call to one of them would show up as a
      // rejection.
      execute: () => Promise.reject(id),
    });
  }
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(projectPath, { recursive: true });
});

const write = (path: string, text: string) => {
  mkdirSync(dirname(join(projectPath, path)), { recursive: true });
  writeFileSync(join(projectPath, path), text);
};
const toolIds = async () => (await buildMainRunConfig(session)).tools.map(({ id }) => id);

it("briefs the leader alike from turn to turn, until the author changes how it works", async () => {
  const plain = `${DEFAULT_TESSARY_PROMPT}\n\nProject path: ${projectPath}`;
  const modes = buildInteractionCapabilitySegment(session);
  expect((await buildMainRunConfig(session)).systemPrompt).toBe(`${plain}\n\n---\n${modes}`);
  expect(await toolIds()).toEqual(["read_file", "search", "write_file"]);

  // The list names `search` first and includes an unknown id, yet the result follows the order of
  // registration and drops the unknown one. The empty body adds no part to the prompt, not even a
  // separator.
  write(".brimel/agents/writer.md", "---\ntools: [search, no_such_tool, read_file]\n---\n");
  expect((await buildMainRunConfig(session)).systemPrompt).toBe(`${plain}\n\n---\n${modes}`);
  expect(await toolIds()).toEqual(["read_file", "search"]);

  write(".brimel/agents/writer.md", "---\ntools: [no_such_tool]\n---\n只谈正文。\n");
  expect((await buildMainRunConfig(session)).systemPrompt).toBe(`只谈正文。\n\n---\n${plain}\n\n---\n${modes}`);
  // A list that matches nothing leaves the leader without tools, unlike a missing list, which
  // gives it all three.
  expect(await toolIds()).toEqual([]);
});

it("offers the project's skills, the required ones first", async () => {
  write("project.yaml", "meta: {}");
  write(".brimel/skills/opening/SKILL.md", "---\nname: opening\ndescription: 写开头\n---\n");
  const skillsOf = async () => {
    const { systemPrompt } = await buildMainRunConfig(session);
    // Cuts out the skill groups: from the first "###" after the project line up to the next
    // separator. The project line is there only when project.yaml exists, which is why the test
    // writes that file first.
    const [, project] = systemPrompt.split("\nProject config: ");
    return project?.slice(project.indexOf("###"), project.indexOf("\n\n---\n"));
  };
  expect(await skillsOf()).toBe("### Optional skills — call when relevant\n\n#### `opening`\n写开头");

  write(".brimel/skills/taboo/SKILL.md", "---\nname: taboo\npriority: required\n---\n");
  // `taboo` has no description, so its heading is followed directly by the blank line before the
  // next group.
  expect(await skillsOf()).toBe(
    "### Required skills — call immediately when triggered\n\n#### `taboo`\n\n### Optional skills — call when relevant\n\n#### `opening`\n写开头",
  );
});

it("shows the project's files three levels deep, and no more than a screenful", async () => {
  // `draft` sits on the third level and is listed, but `notes` below it would be the fourth, so
  // `draft/` appears with nothing under it. The `.git` folder does not appear at all.
  for (const path of [".git/HEAD", "chapters/one/draft/notes/too-deep.md", "chapters/one/a.md", "project.yaml"]) {
    write(path, "");
  }
  expect(await getProjectTree(projectPath)).toBe("chapters/\n  one/\n    a.md\n    draft/\nproject.yaml");
  for (let index = 0; index < 100; index++) write(`many/${index}.md`, "");
  // Uncut, the tree would have 106 lines: the five from above, `many/` and its hundred files.
  expect((await getProjectTree(projectPath)).split("\n")).toHaveLength(80);
  expect(await getProjectTree(join(projectPath, "nowhere"))).toBe("");
});
