/*
 * Writes definition files into a temporary project and looks roles up through the real file
 * system, then parses header variants straight from strings. The lookup tests add files in rising
 * order of precedence, so each new file has to win over those already there.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { loadAgentDefinition, parseAgentDefinition } from "./agent-definitions";

let projectPath: string;
beforeEach(() => {
  projectPath = mkdtempSync(join(tmpdir(), "agent-definitions-"));
});
afterEach(() => rmSync(projectPath, { recursive: true }));

const write = (path: string, text: string) => {
  const file = join(projectPath, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
};
const load = (role: string) => loadAgentDefinition({ projectPath, role, extraRoots: [join(projectPath, "extra")] });

it("takes the first definition of a role, and fails when that one cannot be read", async () => {
  expect(await load("editor")).toBeNull();
  write("extra/editor.md", "来自外部目录");
  expect(await load("editor")).toMatchObject({ systemPrompt: "来自外部目录" });
  write(".claude/agents/editor.md", "第二处");
  expect(await load("editor")).toMatchObject({ systemPrompt: "第二处" });
  // A blank file still counts as found: its prompt is trimmed to "", and the search does not move
  // on to the second folder.
  const location = write(".brimel/agents/editor.md", " \n");
  expect(await load("editor")).toMatchObject({ role: "editor", systemPrompt: "", location });

  // A folder with the file's name exists without being readable as a file, so the lookup rejects
  // instead of falling back to the `.claude` definition.
  mkdirSync(join(projectPath, ".brimel/agents/critic.md"));
  write(".claude/agents/critic.md", "不会用到");
  await expect(load("critic")).rejects.toThrow("Not a regular file");
});

it("never leaves the folders for a role's sake", async () => {
  write("secret.md", "不该读到");
  write(".brimel/agents/x.md", "");
  symlinkSync("/etc/hostname", join(projectPath, ".brimel/agents/link.md"));
  // The first four names contain a slash, a backslash or "..", so they yield no paths to try.
  // "link" passes that check and is skipped because its file really lies outside the project.
  for (const role of ["../../secret", "..", "sub/role", "sub\\role", "link"]) expect(await load(role)).toBeNull();
});

it.each([
  ["tools: [read_file, 'chapter_read']\nallowed_tools: other", ["read_file", "chapter_read"]],
  ["tools:\n  - read_file\n  - chapter_read\nmodel: x", ["read_file", "chapter_read"]],
  ["tools: []", []],
  ["allowed_tools: read_file", ["read_file"]],
  ["model: x", undefined],
])("reads the tools of the header %j", (header, allowedTools) => {
  // The body has a `---` line of its own, which must stay in the prompt: only the first one after
  // the header closes it.
  const text = `---\ndescription: "审稿人"\n${header}\n---\n\n你审阅章节。\n---\n只说问题。\n`;
  expect(parseAgentDefinition(text, "editor", "editor.md")).toMatchObject({
    description: "审稿人",
    allowedTools,
    systemPrompt: "你审阅章节。\n---\n只说问题。",
  });
});
