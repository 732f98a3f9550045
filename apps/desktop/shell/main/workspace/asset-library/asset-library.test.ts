/*
 * Tests the asset requests and the following of renamed pictures against a real database and real
 * files in a temporary home, with only the platform and the index replaced. Each test starts with
 * one registered project and an open window, and speaks through `ask`, which goes the way of a
 * page's request. Outcomes are read back through the list request, the folder itself, the calls on
 * the index and the recorded warnings.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryPlatform, type MemoryPlatform } from "@tessary/desktop-host";
import type { AssetRecord, AssetUpsert } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDesktopChannels } from "../../ground/channels/desktop-channels";
import { createToolEvents } from "../../ground/channels/tool-events";
import { createDatabase } from "../../ground/database/connection";
import { createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import { createProjectRepository } from "../project-registry/project-repository";
import { registerAssetIpc } from "./asset-channels";
import { createAssetRecords } from "./asset-records";
import { createFollowRenamedPictures } from "./follow-renamed-pictures";

let home: string;
let project: string;
let projectId: string;
let platform: MemoryPlatform;
let database: ReturnType<typeof createDatabase>;
let warnings: Record<string, unknown>[];
/**
 * One pair of mocks serves all tests, so the reset after each test must clear both their calls and
 * any implementation a test gave them.
 */
const assetIndex = { reindexAsset: vi.fn(), reindexAssetDelete: vi.fn() };

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "assets-"));
  project = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(join(project, "assets", "images"), { recursive: true });
  platform = createMemoryPlatform({ facts: { userDataDir: home, documentsDir: home } });
  const { log, entries } = createRecordedLog();
  database = createDatabase({ dataHome: join(home, ".brimel"), resourcesDir: home, log });
  // The folder given here is what the import check and the lookup of a renamed picture's project
  // compare against.
  const registration = { name: "长夜", type: "novel", localFingerprint: project } as const;
  const projectRepository = createProjectRepository(database);
  ({ projectId } = projectRepository.ensureProject(registration));
  const channels = createDesktopChannels(platform.messages);
  registerAssetIpc(channels, {
    assetRecords: createAssetRecords(database),
    projectRepository,
    storyIndex: assetIndex,
    allowedPaths: createAllowedPaths(home),
    dialogs: platform.dialogs,
    toolEvents: createToolEvents(channels),
    log,
  });
  const pages = { kind: "dev-server", address: "" } as const;
  await platform.windows.open({ pages, title: "", background: "", scale: 1, bridge: "" });
  // Holds the recorder's own list, so entries logged later in a test show up in it.
  warnings = entries;
});
afterEach(() => {
  // The database lies under `home`, and some systems refuse to delete a file that is still open.
  database.closeDb();
  vi.resetAllMocks();
  rmSync(home, { recursive: true });
});

const ask = (action: string, ...args: unknown[]) => platform.page.request(`asset:${action}`, ...args);
const list = async () => (await ask("list", projectId)) as AssetRecord[];
const hero = (): AssetUpsert => ({
  assetId: "a1",
  projectId,
  assetType: "image",
  assetName: "沈砚",
  assetGroup: "人物",
  assetStatus: "draft",
  relativePath: "assets/images/hero.png",
  summary: "黑衣，左手有疤",
});

/**
 * Each file holds its own name as its text, so a copy can be traced to the file it came from
 * whatever it is called now.
 */
const picked = (...names: string[]) =>
  names.map((name) => {
    const path = join(home, name);
    writeFileSync(path, name);
    return path;
  });

it("keeps records of pictures, and has the index follow every change", async () => {
  await ask("upsert", hero());
  // The `relativePath` given here has no effect: the update writes only name, group, summary and
  // status, as the expected record shows.
  await ask("update", projectId, "a1", { assetName: "沈砚（少年）", relativePath: "elsewhere" });
  // An update without fields leaves the row alone but still reaches the index, which matters for
  // the count below.
  await ask("update", projectId, "a1", {});
  // The version is still 1, because only an upsert onto a stored asset raises it.
  const updated = { ...hero(), assetName: "沈砚（少年）", version: 1, updatedAt: expect.any(String) };
  expect(await list()).toEqual([updated]);

  // Leaves out the optional values to show that a second upsert does not keep the old ones: group
  // and status fall back to their defaults and the summary is gone.
  const { assetGroup: _group, assetStatus: _status, summary: _summary, ...bare } = hero();
  await ask("upsert", bare);
  await ask("upsert", { ...hero(), assetId: "a0" });
  const overwritten = { ...bare, assetGroup: "", assetStatus: "active", version: 2, updatedAt: expect.any(String) };
  // The empty group sorts before 人物, so a1 comes first although a0 has the smaller id.
  expect(await list()).toEqual([overwritten, expect.objectContaining({ assetId: "a0" })]);
  // Three upserts and two updates, the empty one included.
  expect(assetIndex.reindexAsset).toHaveBeenCalledTimes(5);

  await expect(ask("update", projectId, "a1")).rejects.toThrow();
  await expect(ask("upsert", { ...hero(), relativePath: "" })).rejects.toThrow();
  await expect(ask("upsert", { ...hero(), projectId: "99999" })).rejects.toThrow("Project is not registered: 99999");
  // The index fails from here on, yet the delete request must still succeed and the record must be
  // gone.
  assetIndex.reindexAssetDelete.mockImplementation(() => {
    throw new Error("locked");
  });
  await ask("delete", projectId, "a1");
  expect(await list()).toMatchObject([{ assetId: "a0" }]);
  expect(warnings.at(-1)).toMatchObject({
    assetId: "a1",
    err: "locked",
    msg: expect.stringMatching(/^asset delete: /),
  });
});

it("keeps what is noted of pictures whose file or folder gets another name", async () => {
  const projectRepository = createProjectRepository(database);
  const assetRecords = createAssetRecords(database);
  const { log } = createRecordedLog();
  // Called directly, as no asset request leads to it. Its records are built on the same database,
  // so the list request sees what it changes.
  const follow = createFollowRenamedPictures({ assetRecords, projectRepository, storyIndex: assetIndex, log });
  const rename = (from: string, to: string) =>
    follow(project, join(project, "assets", "images", from), join(project, "assets", "images", to));
  const records = async () => (await list()).map(({ assetName, relativePath }) => `${assetName} ${relativePath}`);
  await ask("upsert", hero());
  // Named like its file, unlike a1, so this record is the one that should take the new file name
  // as its own.
  await ask("upsert", { ...hero(), assetId: "a2", assetName: "hero", relativePath: "assets/images/人物/hero.png" });
  // Lies where the renamed folder will go, and stands for a picture that is gone while its record
  // remained.
  await ask("upsert", { ...hero(), assetId: "a3", relativePath: "assets/images/人物 2/deleted.png" });

  await rename("人物/hero.png", "人物/阿青.png");
  await rename("人物", "人物 2");
  await rename("hero.png", "沈.png");
  // a1 keeps the name 沈砚, since its file was called hero. a2 followed both its file and its
  // folder, and a3 is gone.
  expect(await records()).toEqual(["沈砚 assets/images/沈.png", "阿青 assets/images/人物 2/阿青.png"]);
  // The index must hear of the removed record too, not only of those that moved.
  expect(assetIndex.reindexAsset).toHaveBeenCalledWith(projectId, "a3");
});

it("imports pictures beside those that have their names", async () => {
  const images = join(project, "assets", "images");
  // With both names taken, the next free one for a picked hero.png is hero-2.png.
  for (const name of ["hero.png", "hero-1.png"]) writeFileSync(join(images, name), "kept");
  // Four picks, of which two come through: scan.bmp is left out, and gone.png was never written.
  platform.author.picksFiles = [...picked("hero.png", "Photo.JPG", "scan.bmp"), join(home, "gone.png")];
  const paths = ["assets/images/hero-2.png", "assets/images/Photo.JPG"];
  expect(await ask("import-files", project, projectId)).toEqual(paths);
  expect(readFileSync(join(images, "hero-2.png"), "utf8")).toBe("hero.png");
  expect(readFileSync(join(images, "hero.png"), "utf8")).toBe("kept");
  // The two kept files and the two imported ones, so nothing of scan.bmp was left behind.
  expect(readdirSync(images)).toHaveLength(4);
  // Both groups are empty, so the names decide, and a capital P sorts before a small h.
  expect(await list()).toMatchObject([
    { assetName: "Photo", assetType: "image", relativePath: paths[1] },
    { assetName: "hero-2", assetGroup: "", assetStatus: "active" },
  ]);
  // One event for the whole import, not one for each picture.
  expect(platform.page.heard).toEqual([
    { channel: "tool:event", payload: { type: "image:created", projectPath: project, paths } },
  ]);
  expect(warnings.at(-1)).toMatchObject({ src: join(home, "gone.png"), msg: "asset import failed" });

  // Without a project id the file is copied, but the list stays at two records.
  platform.author.picksFiles = picked("map.png");
  expect(await ask("import-files", project, "")).toEqual(["assets/images/map.png"]);
  expect(await list()).toHaveLength(2);
});

it("never writes pictures outside the project", async () => {
  platform.author.picksFiles = picked("hero.png");
  // The home folder holds the project but is itself no allowed place to import into.
  await expect(ask("import-files", home, projectId)).rejects.toThrow("Path outside allowed scope");
  rmSync(join(project, "assets"), { recursive: true });
  // The project path is unchanged here, but its assets folder now leads outside. The target does
  // not exist, so the last check shows that nothing was created through the link.
  symlinkSync(join(home, "elsewhere"), join(project, "assets"));
  await expect(ask("import-files", project, projectId)).rejects.toThrow("Path escapes project directory");
  expect(existsSync(join(home, "elsewhere"))).toBe(false);
});
