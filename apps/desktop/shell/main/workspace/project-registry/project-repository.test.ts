/*
 * Runs the project repository against a real database in a temporary folder, so its SQL,
 * constraints and transactions take part in each result. The hooks refill the shared variables
 * around each test, and numbering therefore starts again at 00001. Most tests register folders,
 * then compare the returned records with what a later lookup or list reads back. Where a state has
 * no repository method to produce it, a test writes the rows directly through the same database.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDatabase, type StoryDatabase } from "../../ground/database/connection";
import { createProjectRepository, type ProjectRegistration, type ProjectRepository } from "./project-repository";

/**
 * Neither folder is created on disk, since the repository handles paths purely as text.
 */
const RAIN = "/home/author/雨夜";
const BRIDGE = "/home/author/断桥";

let dataHome: string;
let database: StoryDatabase;
let projects: ProjectRepository;

beforeEach(() => {
  dataHome = mkdtempSync(join(tmpdir(), "registry-"));
  database = createDatabase({ dataHome, resourcesDir: dataHome, log: createRecordedLog().log });
  projects = createProjectRepository(database);
});
// The database is closed before its folder is removed, because some systems refuse to delete an
// open file. Real timers return here even when a test with fake ones fails halfway.
afterEach(() => {
  vi.useRealTimers();
  database.closeDb();
  rmSync(dataHome, { recursive: true });
});

/**
 * Passes no project id unless `more` has one, so a second call for the same folder replaces its
 * identity instead of renewing it.
 */
const register = (localFingerprint: string, more: Partial<ProjectRegistration> = {}) =>
  projects.ensureProject({ name: "无题", type: "novel", localFingerprint, ...more });

describe("a folder's identity", () => {
  it("stays while the folder is registered with it", () => {
    const first = register(RAIN, { logline: "雨停之前", genre: "悬疑", coverImage: "/封面.png" });
    expect(first).toMatchObject({ projectId: "00001", path: RAIN, identityBackfillPending: false });

    // Renewing writes the name, type, path and cover only. The new logline is therefore ignored,
    // and the missing cover keeps the stored one.
    const again = register(RAIN, { projectId: "00001", name: "雨夜", type: "script", logline: "别的" });
    expect(again).toMatchObject({ projectId: "00001", name: "雨夜", type: "script", coverImage: "/封面.png" });
    expect(again).toMatchObject({ logline: "雨停之前", genre: "悬疑", lastOpenedAt: first.lastOpenedAt });
    expect(again).not.toHaveProperty("writingStyle");
    expect(projects.listProjects()).toEqual([again]);
  });

  it("is archived when the folder is registered without it, and comes back at another folder", () => {
    const old = register(RAIN);
    expect(register(RAIN).projectId).toBe("00002");
    const archived = projects.getProjectById("00001");
    expect(archived).toMatchObject({ path: RAIN, deletedAt: expect.any(String) });
    expect(archived?.localFingerprint).toMatch(/^__archived__:00001:\d+$/);

    // The path has to be given here: without it, renewing would keep the stored one, which is
    // still RAIN.
    const restored = register(BRIDGE, { projectId: "00001", path: BRIDGE });
    expect(restored).toMatchObject({ projectId: old.projectId, localFingerprint: BRIDGE, path: BRIDGE });
    expect(restored).not.toHaveProperty("deletedAt");
    expect(projects.listProjects()).toHaveLength(2);
  });

  it("is never taken from another live project", () => {
    const rain = register(RAIN, { name: "雨夜" });
    // 00001 is live, and only an archived id can be claimed, so BRIDGE gets the next number.
    expect(register(BRIDGE, { projectId: rain.projectId }).projectId).toBe("00002");
    expect(projects.getProject(RAIN)?.name).toBe("雨夜");
  });

  it("survives a registration that fails", () => {
    const before = register(RAIN);
    // Without an id, the old registration is set aside before the insert fails. Only the rollback
    // of the whole transaction makes it live again under its folder.
    expect(() => register(RAIN, { type: "poem" as "novel" })).toThrow("CHECK constraint failed");
    expect(projects.listProjects()).toMatchObject([{ projectId: before.projectId, localFingerprint: RAIN }]);
  });

  it("gets the number after the highest, archived ones included and beyond five digits", () => {
    register(RAIN);
    projects.archiveProject(RAIN);
    expect(register(BRIDGE).projectId).toBe("00002");
    // Purging deletes the row, so the highest number falls back to 1 and 00002 is given out again.
    projects.purgeProject(BRIDGE);
    expect(register(BRIDGE).projectId).toBe("00002");

    database.getDb().exec("UPDATE projects SET project_id = '99999' WHERE project_id = '00002'");
    expect(register("/a").projectId).toBe("100000");
    // Proves that numbers are compared as integers: as text, "99999" would still be the highest
    // and 100000 would be given out twice.
    expect(register("/b").projectId).toBe("100001");
  });
});

it("lists the project that was opened last first, and keeps or clears its cover", () => {
  vi.useFakeTimers({ now: Date.UTC(2031, 0, 1) });
  register(RAIN, { coverImage: "/封面.png" });
  vi.advanceTimersByTime(1000);
  register(BRIDGE);
  vi.advanceTimersByTime(1000);
  // Leaving the cover out keeps it, while the null further down clears it.
  projects.touchProject({ localFingerprint: RAIN });
  expect(projects.listProjects()).toMatchObject([
    { path: RAIN, coverImage: "/封面.png", lastOpenedAt: "2031-01-01T00:00:02.000Z" },
    { path: BRIDGE },
  ]);
  projects.touchProject({ localFingerprint: RAIN, coverImage: null });
  expect(projects.getProject(RAIN)).not.toHaveProperty("coverImage");
});

it("archives, renames and completes only what is there", () => {
  const { projectId } = register(RAIN);
  expect(projects.renameProject(RAIN, "雨夜")?.name).toBe("雨夜");
  expect(projects.renameProject(BRIDGE, "断桥")).toBeUndefined();

  // An empty path column makes the record fall back to the folder key.
  database.getDb().exec("UPDATE projects SET identity_backfill_pending = 1, project_path = NULL");
  expect(projects.getProject(RAIN)).toMatchObject({ identityBackfillPending: true, path: RAIN });
  expect(projects.completeProjectIdentityBackfill(RAIN, "00009")).toBe(false);
  expect(projects.completeProjectIdentityBackfill(RAIN, projectId)).toBe(true);
  expect(projects.completeProjectIdentityBackfill(RAIN, projectId)).toBe(false);

  expect(projects.archiveProject(RAIN)).toBe(true);
  expect(projects.archiveProject(RAIN)).toBe(false);
  expect(projects.listProjects()).toEqual([]);
  expect(projects.getProject(RAIN)?.deletedAt).toBeDefined();
});

it("purges a project with its tasks and assets, and leaves those of others", () => {
  for (const folder of [RAIN, BRIDGE]) {
    const { projectId } = register(folder);
    // Both projects name their asset "cover", so a purge that went by asset id alone would also
    // hit the other project.
    database.getDb().exec(`
      INSERT INTO tasks (task_id, project_id, task_type, name, description, input_text, status)
        VALUES ('task-${projectId}', '${projectId}', 'image', '封面', '', '', 'completed');
      INSERT INTO project_assets (asset_id, project_id, asset_type, asset_name, asset_status)
        VALUES ('cover', '${projectId}', 'image', '封面', 'active');
      INSERT INTO task_asset_refs VALUES ('task-${projectId}', 'cover')`);
  }
  expect(projects.purgeProject("/nowhere")).toBe(false);
  expect(projects.purgeProject(RAIN)).toBe(true);
  expect(projects.getProject(RAIN)).toBeUndefined();

  // A row comes out only if task, asset and reference all exist, so this one result shows that
  // 00002 kept all three.
  const left = "SELECT task_id FROM tasks JOIN project_assets USING (project_id) JOIN task_asset_refs USING (task_id)";
  expect(database.getDb().prepare(left).pluck().all()).toEqual(["task-00002"]);
});
