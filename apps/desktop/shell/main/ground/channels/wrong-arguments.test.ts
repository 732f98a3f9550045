/*
 * Sends senseless or belated requests to an application in memory and checks that the projects on
 * disk stay as they were. One application and its projects serve all tests, so a request that did
 * change something would also alter the ground for those after it. The setup leaves a project with
 * a saved version and later edits, a deleted project, and a third known only by its id.
 * `everything` records the files before and after each wrong request.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";

let home: string;
let application: ApplicationInMemory;
let project: string;
let deleted: string;
let otherProjectId: string;

/** What a page of another version, or a damaged one, would send. */
const request = (channel: string, ...args: unknown[]) => application.platform.page.request(channel, ...args);

beforeAll(async () => {
  // The system's temporary folder can be a symbolic link. With its real path, the paths built here
  // agree with those that the application resolves.
  home = realpathSync(mkdtempSync(join(tmpdir(), "wrong-arguments-")));
  application = await startApplicationInMemory(home);
  project = await makeProject("长夜");
  writeFileSync(join(project, "note.md"), "第一稿");
  await application.ask("git:create-node", project, "第一稿");
  // After the version is made, one file is changed and another added, so a restore carried out by
  // mistake would show in the comparison.
  writeFileSync(join(project, "note.md"), "第二稿");
  writeFileSync(join(project, "cover.md"), "封面构思");
  deleted = await makeProject("旧作");
  expect(await application.ask("project:delete", deleted)).toEqual({ ok: true });
  // `makeProject` returns only the folder, so registration is asked again for the id. The outer
  // parentheses are needed because a statement that begins with a brace is read as a block.
  ({ projectId: otherProjectId } = await register(await makeProject("雨夜")));
});
afterAll(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

/**
 * Name and type are the same for all projects here; the folder, sent as the fingerprint, tells
 * them apart.
 */
const register = (localFingerprint: string) =>
  application.ask("project:ensure-registration", { name: "长夜", type: "novel", localFingerprint });

/**
 * Registration comes before the metadata, which has to carry the id that it returns.
 */
async function makeProject(name: string): Promise<string> {
  const folder = await application.ask("project:create-directory", undefined, name);
  const { projectId } = await register(folder);
  await application.ask("project:save-meta", folder, { projectId, creativeBrief: { rawRequirement: "一盏灯" } });
  return folder;
}

/** Every file of all projects with its bytes, and every folder. */
function everything(): Map<string, string> {
  const root = join(home, "Documents", "Tessary");
  const entries = readdirSync(root, { recursive: true, withFileTypes: true });
  return new Map(
    entries.map((entry) => {
      const path = join(entry.parentPath, entry.name);
      // Latin-1 gives each byte a character of its own, so any changed byte shows, where UTF-8
      // would turn different invalid bytes into the same sign. A folder counts with an empty text,
      // so one that is added or lost is noticed too.
      return [path, entry.isFile() ? readFileSync(path, "latin1") : ""];
    }),
  );
}

const inProject = (path: string) => join(project, path);
/**
 * Names a field and an action but carries no content, which is why the patch below is refused with
 * "nothing to write".
 */
const writeBrief = { field: "creative_brief", action: "set", fieldVersion: 9, generatedBy: "outline" };
const patches = { runId: "run", createdAt: "2026-01-01T00:00:00Z", patches: [writeBrief] };

// The arguments are functions because this table is built before `beforeAll` has run, when
// `project` is still undefined. A text in the last column is part of the error that must reject
// the request; `false` means that the channel answers with false instead of throwing. The long
// path repeats two characters 20,000 times, which makes 40,000 on top of the project's own path.
it.each<[string, () => unknown[], string | false]>([
  ["project:read-file", () => [null], "Not a path: null"],
  ["project:delete-entry", () => [""], 'Not a path: ""'],
  ["project:create-entry", () => [inProject("a\0b"), true], "Not a path"],
  ["project:create-entry", () => [inProject("a/".repeat(20_000)), true], "Not a path"],
  ["project:delete-entry", () => [inProject(".git")], false],
  ["project:delete-entry", () => [inProject(".brimel")], false],
  ["project:write-file", () => [inProject(".git/hooks/post-commit"), "#!/bin/sh"], false],
  ["project:move-file", () => [project, "missing.md", "new/a.md"], "There is nothing to move"],
  ["project:move-file", () => [project, "note.md", { path: "a.md" }], "Invalid relative path"],
  ["project:copy-cover-image", () => [inProject("note.md"), project], "Not a picture"],
  ["project:import-files", () => [project, "materials", [inProject("note.md")], [null]], "extensions are not texts"],
  ["field:sync", () => [project, "creative_brief"], "nothing to write into creative_brief"],
  ["field:apply-agent-patch", () => [project, patches], "nothing to write into creative_brief"],
  ["git:restore-version", () => [project, undefined, "回到第一稿"], "没有这个版本"],
  ["git:create-node", () => [project, "第二稿", "定".repeat(100)], "名称太长了"],
  ["asset:import-files", () => [project, otherProjectId], "has another folder"],
  ["task:delete", () => [["a"]], "期望 string"],
  ["agent:resolve-confirmation", () => [], "not found"],
])("%s refuses what makes no sense, and changes nothing", async (channel, args, refusal) => {
  const before = everything();
  if (refusal === false) expect(await request(channel, ...args())).toBe(false);
  else await expect(request(channel, ...args())).rejects.toThrow(refusal);
  // The refusal alone would not do: a handler could write first and fail afterwards.
  expect(everything()).toEqual(before);
});

it("does not bring a deleted project back as a folder with next to nothing in it", async () => {
  // All six start without waiting for one another, and each names the deleted folder as the place
  // to work in.
  const late = [
    request("project:write-file", join(deleted, "chapters", "1.md"), "最后一句"),
    request("project:save-base64-image", deleted, { directory: "assets/images", b64Json: "aaaa" }),
    request("project:import-files", deleted, "materials", [inProject("note.md")]),
    request("project:save-meta", deleted, { name: "旧作" }),
    request("agent:create-session", { agentName: "writer", projectPath: deleted }),
    request("git:init", deleted),
  ];
  // Whether a request is refused or answered does not matter here. All must have ended, though, or
  // one could still create the folder after the check.
  await Promise.allSettled(late);
  expect(existsSync(deleted)).toBe(false);
});
