/*
 * Runs one project through a whole life in a temporary home: it is created, written to, versioned,
 * restored, copied, renamed, damaged and read again after a restart. Each step builds on what the
 * earlier ones left on disk, so their order matters. Requests go through the in-memory
 * application's channels, while the damage is done straight to the file.
 */
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type ApplicationInMemory, startApplicationInMemory } from "../../../../../tests/support/application-in-memory";

let home: string;
let application: ApplicationInMemory;
/**
 * Looks the application up at each call, so the same function reaches the new one after the
 * restart within the test.
 */
const ask: ApplicationInMemory["ask"] = (...request) => application.ask(...request);

beforeEach(async () => {
  // The temporary folder can lie behind a symbolic link, as on macOS; the resolved path keeps
  // later comparisons of paths exact.
  home = realpathSync(mkdtempSync(join(tmpdir(), "workspace-")));
  application = await startApplicationInMemory(home);
});
afterEach(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

/** As the new-project dialog does it. */
async function createProject(name: string): Promise<string> {
  const folder = await ask("project:create-directory", undefined, name);
  const registration = await ask("project:ensure-registration", { name, type: "novel", localFingerprint: folder });
  const creativeBrief = { rawRequirement: "" };
  const meta = { name, type: "novel", projectId: registration.projectId, creativeBrief };
  expect(await ask("project:save-meta", folder, meta)).toEqual({ ok: true });
  return folder;
}

it("keeps a work safe through versions, copies, renames and damage", async () => {
  const folder = await createProject("长夜");
  const chapter = join(folder, "chapters", "001.md");
  await ask("project:write-file", chapter, "雨停了。");
  const section = { id: "s1", sort_order: 0, content_file: "chapters/001.md" };
  const chapters = [{ id: "c1", title: "雨", sort_order: 0, sections: [section] }];
  expect(await ask("project:sync-chapters-meta", folder, chapters)).toEqual({ ok: true });
  const { oid } = await ask("git:create-node", folder, "初稿");

  await ask("project:write-file", chapter, "灯灭了。");
  await ask("git:create-node", folder, "二稿");
  await ask("git:restore-version", folder, oid, "恢复到初稿");
  expect(await ask("project:read-file", chapter)).toBe("雨停了。");
  // Restoring adds a version and drops none: "二稿" stays in the log. Both sides are sorted, so the
  // order of the log is not tested.
  expect((await ask("git:log", folder)).map(({ message }) => message).sort()).toEqual(
    ["项目创建", "初稿", "二稿", "恢复到初稿"].sort(),
  );

  const copy = await ask("project:duplicate", folder, "长夜 二");
  expect(copy).toMatchObject({ ok: true, project: { projectId: "00002", name: "长夜 二" } });
  // Only the name changes. The folder stays, so paths built from it before the rename remain
  // valid.
  expect(await ask("project:rename", folder, "长明")).toMatchObject({ ok: true, project: { path: folder } });

  const file = join(folder, "project.yaml");
  // The brace is never closed, which makes the whole document unreadable as YAML.
  writeFileSync(file, `${readFileSync(file, "utf8")}scene_graph: {`);
  application.quit();
  application = await startApplicationInMemory(home);
  const listed = await ask("project:list-registered");
  expect(listed.map(({ projectId, name }) => `${projectId} ${name}`).sort()).toEqual(["00001 长明", "00002 长夜 二"]);
  expect(application.platform.page.heard.map(({ payload }) => payload)).toContainEqual(
    expect.objectContaining({ type: "project:quarantined", projectPath: folder, recovered: true }),
  );
  // The recovered document has the new name, so it is no older than the rename.
  expect(await ask("project:load-document", folder)).toMatchObject({
    meta: { name: "长明", project_id: "00001" },
    creative_brief: { rawRequirement: "长夜" },
    novel: { chapters: [{ title: "雨", sections: [section] }] },
  });
});
