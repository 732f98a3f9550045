/*
 * Sends requests through the registered channel and checks the answers together with the file on
 * disk. Each test gets freshly opened projects with one setting document, and accept stands for
 * the author's consent to an edit. Refusals are expected as ordinary answers with a reason, not as
 * rejected promises.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createAnsweredChannels } from "../../../../../../tests/support/answered-channels";
import { type IndexedProjects, openIndexedProjects } from "../../../../../../tests/support/story-index-in-folders";
import { createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import { registerSettingMdIpc } from "./setting-channels";

let projects: IndexedProjects;
let projectPath: string;
let accept: (settingId: string, actions: object[], path?: string) => Promise<unknown>;

beforeEach(async () => {
  projects = await openIndexedProjects();
  projectPath = projects.addProject("长夜", { "settings/夜禁.md": "# 夜禁\n\n三更以后不许行船。\n" }).folder;
  const allowedPaths = createAllowedPaths(projects.home);
  // Just the project's folder is allowed, so the home folder above can serve as the path that must
  // be rejected.
  allowedPaths.allowPath(projectPath);
  const { channels, ask } = createAnsweredChannels();
  registerSettingMdIpc(channels, { ...projects, allowedPaths });
  accept = (settingId, actions, path = projectPath) =>
    ask("tessary:accept-setting-md", { projectPath: path, settingId, actions });
});
afterEach(() => projects.close());

const edit = { op: "replace_span", anchor: { quote: "三更" }, replacement: "二更" };
const refused = (reason: unknown) => ({ ok: false, reason });

it("applies an accepted edit to the document as the author has it by now, or not at all", async () => {
  const file = join(projectPath, "settings", "夜禁.md");
  // Written after the project was set up, as if the author had gone on editing. The new last line
  // must survive the edit.
  writeFileSync(file, "# 夜禁\n\n三更以后不许行船。\n\n官船除外。\n");
  const applied = { ok: true, settingId: "夜禁", filePath: file, appliedCount: 1, indexed: true };
  expect(await accept("夜禁", [edit])).toEqual(applied);
  expect(readFileSync(file, "utf8")).toContain("二更以后不许行船。\n\n官船除外。");
  // The first edit has replaced "三更", so the same quote can't be found again and the first action
  // fails.
  expect(await accept("夜禁", [edit])).toEqual(refused(expect.stringContaining("（第 1 项操作，op=replace_span）——")));
});

it("refuses what names no setting document of an open project", async () => {
  // An empty list of actions already fails the check of the input.
  expect(await accept("夜禁", [])).toEqual(refused(expect.stringMatching(/^invalid input \(actions: /)));
  expect(await accept("夜禁", [edit], projects.home)).toEqual(
    refused(expect.stringMatching(/^projectPath rejected: /)),
  );
  // The id has 83 characters, and the refusal shows the first 40: "../" and 37 more.
  const long = `../${"夜".repeat(80)}`;
  expect(await accept(long, [edit])).toEqual(refused(`settingId "${long.slice(0, 40)}" is not a safe slug (rejected)`));
});
