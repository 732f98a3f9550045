/*
 * Exercises the field channels end to end: each test asks an application started in memory and
 * then looks at the reloaded document, the file on disk or the events the page heard. The setup
 * gives every test its own home folder with one empty project folder in it, so a test that needs a
 * document makes it with its first edit. The helpers below send the requests, and versions in the
 * expectations count the edits made so far in that test.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CreativeFieldKey, ProjectDocument } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";

let home: string;
let project: string;
let application: ApplicationInMemory;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "field-sync-"));
  // The project lies under Documents/Tessary because paths are checked against an allowed scope.
  // The home folder itself is outside that scope, which a later test relies on.
  project = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(project, { recursive: true });
  application = await startApplicationInMemory(home);
});
afterEach(() => {
  // Quitting comes first, so that the application is no longer running when its home folder
  // disappears.
  application.quit();
  rmSync(home, { recursive: true });
});

const projectFile = () => join(project, "project.yaml");
/**
 * Data is passed on even when it is undefined. The channel counts its arguments, so an undefined
 * value that was given removes the field, while a missing argument is an error.
 */
const sync = (field: CreativeFieldKey, data: unknown) => application.ask("field:sync", project, field, data);
const toggleLock = (field: CreativeFieldKey) => application.ask("field:toggle-lock", project, field);
const document = async () => (await application.ask("project:load-document", project)) as ProjectDocument;

it("writes a field into a folder that had no document, and marks what builds on the field", async () => {
  writeFileSync(join(project, "project.json"), JSON.stringify({ name: "长夜行", type: "script" }));
  await sync("outline", { main_goal: "寻灯" });
  const { meta, outline_v2, field_metadata } = await document();
  // The document made from project.json starts at version 1, and the first edit raises it to 2.
  expect(meta).toMatchObject({ name: "长夜行", type: "script", version: 2 });
  expect(outline_v2).toMatchObject({ main_goal: "寻灯" });
  expect(field_metadata?.outline).toMatchObject({ version: 1, source: "user", stale: false });
  // Nobody has written scene_graph yet, hence version 0, but the outline edit already marks it
  // stale.
  expect(field_metadata?.scene_graph).toMatchObject({ version: 0, source: "agent", stale: true });

  await sync("scene_graph", {});
  await sync("outline", { main_goal: "灭灯" });
  const later = await document();
  // Three edits after the initial version 1 give 4. The field versions count separately: two edits
  // of outline, one of scene_graph.
  expect(later.meta.version).toBe(4);
  expect(later.field_metadata?.outline?.version).toBe(2);
  expect(later.field_metadata?.scene_graph).toMatchObject({ version: 1, source: "user", stale: true });
});

it("keeps a locked field from edits and agents, but not from becoming stale", async () => {
  await sync("world_setting", { premise: "边城" });
  const unlocked = await document();
  await toggleLock("world_setting");
  await expect(sync("world_setting", { premise: "海岛" })).rejects.toThrow(
    "Field world_setting is locked and cannot be edited",
  );
  const patch = { field: "world_setting", action: "merge", data: { premise: "海岛" }, fieldVersion: 2 } as const;
  const { applied, skipped } = await application.ask("field:apply-agent-patch", project, {
    runId: "run",
    createdAt: new Date().toISOString(),
    patches: ["mood_board" as "world_setting", patch.field].map((field) => ({ ...patch, field, generatedBy: "agent" })),
  });
  // The unknown mood_board is filtered out before the patches are applied, so it neither fails the
  // request nor shows up among the skipped.
  expect(skipped).toEqual([{ field: "world_setting", reason: "locked" }]);
  expect(applied.world_setting).toEqual(unlocked.world_setting);

  await sync("asset_cards", []);
  const { world_setting } = (await document()).field_metadata ?? {};
  // Toggling the lock is no edit: the field version stays 1.
  expect(world_setting).toMatchObject({ version: 1, locked: true, stale: true });
  await toggleLock("world_setting");
  expect((await document()).field_metadata?.world_setting).toEqual({ ...world_setting, locked: false });
});

it("takes a field out of the document when its first edit is taken back", async () => {
  await sync("outline", { main_goal: "寻灯" });
  await sync("world_setting", { premise: "边城" });
  await sync("world_setting", undefined);
  const { meta, field_metadata, ...fields } = await document();
  expect(Object.keys(fields)).toEqual(["storyboard", "outline_v2"]);
  // Taking a field away counts as an edit as well: 1 at the start, plus three.
  expect(meta.version).toBe(4);
  // The metadata outlives the value, so a later edit goes on from version 2 instead of starting
  // again.
  expect(field_metadata?.world_setting).toMatchObject({ version: 2, source: "user", stale: false });
});

it("refuses what it cannot store and leaves the file as it was", async () => {
  await sync("world_setting", { premise: "边城" });
  const before = readFileSync(projectFile(), "utf8");
  await expect(sync("world_setting", "边城")).rejects.toThrow();
  await expect(sync("overview" as CreativeFieldKey, {})).rejects.toThrow();
  await expect(application.ask("field:sync", home, "outline", {})).rejects.toThrow("Path outside allowed scope");
  const gone = join(home, "Documents", "Tessary", "旧稿");
  await expect(application.ask("field:sync", gone, "outline", {})).rejects.toThrow("Project folder not found");
  // A late edit must not bring back a project folder that the author has removed.
  expect(existsSync(gone)).toBe(false);
  expect(readFileSync(projectFile(), "utf8")).toBe(before);
  expect(existsSync(join(home, "project.yaml"))).toBe(false);
});

it("tells the author of a damaged document even when the edit itself is refused", async () => {
  await sync("world_setting", { premise: "边城" });
  writeFileSync(projectFile(), "meta: [not a project");
  await expect(sync("world_setting", 7)).rejects.toThrow();
  // The stored file is loaded before the new value is checked, so the event goes out although 7 is
  // refused.
  expect(application.platform.page.heard.map(({ payload }) => payload)).toContainEqual(
    expect.objectContaining({ type: "project:quarantined", projectPath: project }),
  );
});
