/*
 * Drives a whole application held in memory through its channels and checks that a project's
 * number, document, folder and place in the list stay in step while folders are moved, copied,
 * renamed, received or deleted. The setup gives each test a fresh home on the real disk, and the
 * helpers work on that shared state. A project is made by registering its folder, which yields the
 * number, and then saving a document that carries it. Many tests then move or copy folders
 * directly with node:fs, as another program would, and register the new path to see which number
 * comes back.
 */
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { openSqlite } from "@tessary/desktop-agent";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDatabase } from "../../ground/database/connection";
import { createWorldStore } from "../../story/world-state/world-store";

let home: string;
let root: string;
let application: ApplicationInMemory;
/**
 * Looks up `application` at the moment of the call, because a new one is assigned before each
 * test.
 */
const ask: ApplicationInMemory["ask"] = (...request) => application.ask(...request);

beforeEach(async () => {
  // The system's temporary folder can itself be a link, as on macOS. Paths are compared as text
  // below, so the home is resolved to its real path first.
  home = realpathSync(mkdtempSync(join(tmpdir(), "projects-")));
  root = join(home, "Documents", "Tessary");
  application = await startApplicationInMemory(home);
});
afterEach(() => {
  // Quits before the home is removed, so that the application is not still at work in a folder
  // that is going away.
  application.quit();
  rmSync(home, { recursive: true });
});

/**
 * `more` is spread last and so overrides the defaults: createProject replaces the name this way,
 * and other tests add a claimed `projectId` or a differing `path`.
 */
const register = (folder: string, more = {}) =>
  ask("project:ensure-registration", { name: "雨夜", type: "novel", localFingerprint: folder, ...more });

/**
 * Registration has to come first, since the document is saved with the number it returns. `meta`
 * is spread last, so `{ projectId: null }` leaves a registered project whose document has no
 * number.
 */
async function createProject(name: string, meta = {}): Promise<string> {
  const folder = join(root, name);
  const { projectId } = await register(folder, { name });
  await ask("project:save-meta", folder, { name, projectId, ...meta });
  return folder;
}
/**
 * Sorted because the order of the answer is not under test. The sort goes by character code, which
 * puts 断桥 before 雨夜 in the expectations.
 */
const listed = async () => (await ask("project:list-registered")).map(({ name }) => name).sort();
const projectIdIn = async (folder: string) => (await ask("project:load-document", folder))?.meta.project_id;

/**
 * The content of a file is its own relative path, so a copied file can be checked without keeping
 * a table of contents.
 */
const write = (folder: string, path: string) => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), path);
};

describe("the list of projects", () => {
  it("keeps a folder's number, whatever number its document comes back with", async () => {
    const rain = await createProject("雨夜");
    await createProject("断桥");
    // 雨夜 holds 00001 and 断桥 holds 00002. The document is given in turn a number that belongs to
    // the other project, one that was never handed out here, and none at all.
    for (const projectId of ["00002", "00417", null]) {
      await ask("project:sync-meta", rain, { projectId });
      expect(await register(rain, { projectId: projectId ?? undefined })).toMatchObject({ projectId: "00001" });
      expect(await projectIdIn(rain)).toBe("00001");
      // Spoils the number a second time, to show that listing the projects mends the document just
      // as registering does. The list must therefore be asked for before the document is read.
      await ask("project:sync-meta", rain, { projectId });
      expect(await listed()).toEqual(["断桥", "雨夜"]);
      expect(await projectIdIn(rain)).toBe("00001");
    }
  });

  it("gives no newcomer the number of a project whose disk is not connected", async () => {
    const disk = join(home, "硬盘");
    const folder = join(disk, "旧作");
    mkdirSync(folder, { recursive: true });
    // The disk lies outside the root, so the folder can be registered only after the author has
    // picked it.
    application.platform.author.picksFolder = folder;
    await ask("project:pick-directory");
    await register(folder);
    await ask("project:save-meta", folder, { name: "旧作", projectId: "00001" });
    // Moving the disk's folder away makes the registered path vanish, which is how an unplugged
    // disk looks to the application.
    renameSync(disk, join(home, "unplugged"));
    const newcomer = await createProject("雨夜");
    await ask("project:sync-meta", newcomer, { projectId: "00001" });
    const another = join(root, "断桥");
    renameSync(newcomer, another);
    // The newcomer was 00002, but its document claims 00001 and its folder has moved. The path of
    // 00001 is missing too, yet that is not enough to hand its number over: the folder becomes
    // 00003.
    expect(await register(another, { projectId: "00001" })).toMatchObject({ projectId: "00003" });
    renameSync(join(home, "unplugged"), disk);
    expect(await ask("project:list-registered")).toContainEqual(
      expect.objectContaining({ projectId: "00001", path: folder }),
    );
  });

  it("finds a project again that was moved while it was open", async () => {
    const former = await createProject("雨夜");
    const folder = join(root, "雨夜 旧稿");
    renameSync(former, folder);
    // Writes to the former path must fail rather than create the folder anew, or the project would
    // exist in two places. The listing of the root below confirms that nothing came back.
    expect(await ask("project:write-file", join(former, "chapters", "001.md"), "雨停了。")).toBe(false);
    expect(await ask("project:sync-meta", former, { genre: "悬疑" })).toMatchObject({ ok: false });
    expect(readdirSync(root)).toEqual(["雨夜 旧稿"]);

    expect(await register(folder, { projectId: "00001" })).toMatchObject({ projectId: "00001" });
    expect(await ask("project:list-registered")).toMatchObject([{ projectId: "00001", path: folder }]);

    // Another program still had a file of it open.
    const series = join(root, "系列", "雨夜");
    mkdirSync(dirname(series));
    renameSync(folder, series);
    // Brings the former folder back into being with a stray file and no project document. A
    // registered path that merely exists must not keep the project from being found at its new
    // place.
    write(folder, "备注.txt");
    expect(await register(series, { projectId: "00001" })).toMatchObject({ projectId: "00001" });
    const renamed = join(root, "长篇", "雨夜");
    // Here the parent folder is renamed, from 系列 to 长篇, so the project's path changes although its
    // own folder name does not.
    renameSync(dirname(series), dirname(renamed));
    expect(await register(renamed, { projectId: "00001" })).toMatchObject({ projectId: "00001" });
  });

  it("gives a newcomer from another computer nothing of the deleted project that had its number", async () => {
    await ask("project:delete", await createProject("雨夜"));
    const newcomer = await createProject("断桥");
    // Two numbers are used by now: 00001 by the deleted project and 00002 by this one. Claiming
    // 00001 from a new path must lead to 00003, not to the deleted project's records.
    await ask("project:sync-meta", newcomer, { projectId: "00001" });
    renameSync(newcomer, join(root, "长夜"));
    expect(await register(join(root, "长夜"), { projectId: "00001" })).toMatchObject({ projectId: "00003" });

    const restored = join(root, "雨夜 旧稿");
    // The in-memory platform's trash puts the first deleted folder at "trashed-1" in the home.
    // Taken out from there, the real former project does get 00001 back, even under another folder
    // name.
    renameSync(join(home, "trashed-1"), restored);
    expect(await register(restored, { projectId: "00001" })).toMatchObject({ projectId: "00001" });
  });

  it("lets agents propose in the conversations of a received project, until its author allows more", async () => {
    const received = join(root, "别人的稿");
    const folder = await createProject("雨夜");
    const { id } = await ask("agent:create-session", { agentName: "writer", projectPath: folder, mode: "auto" });
    renameSync(folder, received);
    // One that cannot be read comes first.
    mkdirSync(join(received, ".brimel", "sessions", "0.meta.json"));
    // Registered without a number, the folder counts as received, and the "auto" its session was
    // created with falls back to "suggest".
    await register(received);
    const modeOf = async () => (await ask("agent:get-session", id, received))?.permissionMode;
    expect(await modeOf()).toBe("suggest");
    await ask("agent:set-session-mode", id, received, "auto");
    // This time the folder's own number is sent along, as for a project already known here, so the
    // author's choice of "auto" has to survive.
    await register(received, { projectId: await projectIdIn(received) });
    expect(await modeOf()).toBe("auto");
  });

  it("writes its number into documents from before they had one", async () => {
    const folder = await createProject("雨夜", { projectId: null });
    const database = openSqlite(join(home, ".brimel", "data", "projects.db"));
    // Marks the rows directly in the database as still owing their documents a number. The
    // connection is closed again before the application is asked for anything.
    database.exec("UPDATE projects SET identity_backfill_pending = 1");
    database.close();

    // Asking for the list is what sets off the writing of the number; the document was saved with
    // null and holds 00001 afterwards.
    expect(await listed()).toEqual(["雨夜"]);
    expect((await ask("project:load-document", folder))?.meta).toMatchObject({ project_id: "00001", version: 3 });
    expect(await listed()).toEqual(["雨夜"]);
  });

  it("takes folders and covers that the author picks", async () => {
    const folder = join(home, "硬盘", "旧作");
    mkdirSync(folder, { recursive: true });
    await expect(register(folder)).rejects.toThrow("Path outside allowed scope");
    await expect(ask("project:watch", folder)).rejects.toThrow("Path outside allowed scope");
    expect(await ask("project:pick-directory")).toBeNull();
    application.platform.author.picksFolder = folder;
    expect(await ask("project:pick-directory")).toBe(folder);
    // The trailing "/." names the same folder in another spelling, so the two paths must be
    // compared by meaning and not as text. A path to a different folder is refused further down.
    expect(await register(folder, { path: `${folder}/.` })).toEqual({
      projectId: "00001",
      name: "雨夜",
      type: "novel",
    });
    await expect(register(folder, { path: root })).rejects.toThrow("Project fingerprint must match project path");
    await ask("project:watch", folder);
    await ask("project:unwatch");
  });
});

describe("a duplicate", () => {
  // A record in the database alone; no test here writes an image at `relativePath`. It belongs to
  // 00001, the first project a test creates.
  const picture = {
    assetId: "a1",
    projectId: "00001",
    assetType: "image",
    assetName: "渡口",
    assetGroup: "地点",
    relativePath: "assets/images/1.png",
  };

  it("is a project of its own, without the history of the original", async () => {
    const source = await createProject("雨夜", { coverImage: join(root, "雨夜", "封面.png"), genre: "悬疑" });
    await ask("git:init", source);
    const kept = ["封面.png", "chapters/001.md", ".brimel/lint/report.json"];
    const left = [".brimel/sessions/a", ".brimel/Artifacts/b", ".brimel/history/c", ".brimel/proposals/d"];
    for (const path of [...kept, ...left]) write(source, path);
    // The home contains the project itself, so a copy that followed this link would run into its
    // own source again. The listing of the copy shows that the link is left out.
    symlinkSync(home, join(source, "home"));

    const answer = await ask("project:duplicate", source, "  断桥 ");
    const copy = join(root, "断桥");
    expect(answer).toMatchObject({ ok: true, project: { projectId: "00002", name: "断桥", path: copy } });
    const original = (await ask("project:load-document", source))?.meta;
    const meta = (await ask("project:load-document", copy))?.meta;
    expect(meta).toMatchObject({ name: "断桥", version: 0, project_id: "00002", genre: "悬疑" });
    // The cover was saved as an absolute path inside the source. It has to point into the copy, or
    // the duplicate would lose its cover along with the original.
    expect(meta?.cover_image).toBe(join(copy, "封面.png"));
    expect(meta?.id).not.toBe(original?.id);
    for (const path of kept) expect(readFileSync(join(copy, path), "utf8")).toBe(path);
    expect(readdirSync(copy).sort()).toEqual([".brimel", "chapters", "project.yaml", "封面.png"]);
    // The folder written as "Artifacts", with a capital, is left out as well.
    expect(readdirSync(join(copy, ".brimel"))).toEqual(["lint"]);
    expect(await listed()).toEqual(["断桥", "雨夜"]);
  });

  it("knows what the original knows, and learns on by itself", async () => {
    const source = await createProject("雨夜");
    await ask("asset:upsert", picture);
    const { log } = createRecordedLog();
    // A second connection to the application's own database file, used to write and read world
    // state without going through a channel.
    const database = createDatabase({ dataHome: join(home, ".brimel"), resourcesDir: home, log });
    const world = createWorldStore(database);
    const tell = (projectId: string, place: string) =>
      world.insertWorldSlice(
        projectId,
        { id: "ep1:1", episodeId: "ep1", storyTime: 1, title: "渡口" },
        [{ subjectId: "lin", path: "/at", op: "replace", value: place, axis: "physical" }],
        [{ id: "lin", type: "character" }],
        "derived",
      );
    tell("00001", "桥上");

    await ask("project:duplicate", source, "断桥");
    await ask("project:duplicate", join(root, "断桥"), "断桥 二");
    // Writes the same slice id, ep1:1, for the middle project of the chain. 00001 was told 桥上 and
    // passed it on to 00002 and 00003, so the new value 船上 may show up in 00002 alone.
    tell("00002", "船上");
    const projectIds = ["00001", "00002", "00003"];
    const places = projectIds.map((id) => world.reduceWorldSubject(id, "lin").state);
    // The states are read before the connection closes and compared after it, so a failed
    // expectation leaves no connection open while the home is being removed.
    database.closeDb();
    expect(places).toEqual([{ at: "桥上" }, { at: "船上" }, { at: "桥上" }]);
    for (const id of projectIds) expect(await ask("asset:list", id)).toMatchObject([{ assetGroup: "地点" }]);
  });

  it("knows the same when another program has made it, unless it went its own way since", async () => {
    const source = await createProject("雨夜");
    await ask("asset:upsert", picture);
    const copies = ["雨夜 副本", "雨夜 旧稿"].map((name) => join(root, name));
    for (const copy of copies) cpSync(source, copy, { recursive: true });
    await register(copies[0] ?? "", { projectId: "00001" });
    // Changes the original between the two registrations. The first copy still matches it and
    // receives its pictures as 00002; the second now differs in genre and starts empty as 00003.
    await ask("project:sync-meta", source, { genre: "悬疑" });
    await register(copies[1] ?? "", { projectId: "00001" });
    const known = await Promise.all(["00002", "00003"].map((id) => ask("asset:list", id)));
    expect(known).toMatchObject([[{ assetGroup: "地点" }], []]);
  });

  it("bears a long name whole, though its folder cannot", async () => {
    // 120 characters is the longest name accepted, as 121 are refused below. The folder name is
    // cut to 80, which at three bytes each in UTF-8 makes 240 bytes, within the 255 that common
    // file systems allow.
    const name = "长".repeat(120);
    const answer = await ask("project:duplicate", await createProject("雨夜"), name);
    expect(answer).toMatchObject({ ok: true, project: { name, path: join(root, "长".repeat(80)) } });
  });

  it("leaves nothing behind when it fails", async () => {
    const source = await createProject("雨夜");
    await ask("asset:upsert", picture);
    // A link that leads nowhere is in the way of the finished copy.
    symlinkSync(join(home, "没有"), join(root, "断桥"));
    expect(await ask("project:duplicate", source, "断桥")).toEqual({ ok: false, error: "operation-failed" });
    expect(application.entries.at(-1)).toMatchObject({
      msg: "project lifecycle failed",
      action: "duplicate",
      phase: "copy-or-register",
      targetPath: join(root, "断桥"),
    });
    expect(readdirSync(root).sort()).toEqual(["断桥", "雨夜"]);
    // The next project gets 00002 and no pictures, so the failed copy left neither a used number
    // nor records that a later project could inherit.
    expect(await register(join(root, "新"))).toMatchObject({ projectId: "00002" });
    expect(await ask("asset:list", "00002")).toEqual([]);
  });

  it("never touches a project that took the name first", async () => {
    const source = await createProject("雨夜");
    // Both requests are under way at once, so the second must notice a name that was still free
    // when the two were sent.
    const twice = await Promise.all([1, 2].map(() => ask("project:duplicate", source, "断桥")));
    expect(twice).toMatchObject([{ ok: true }, { ok: false, error: "name-exists" }]);
    expect(await listed()).toEqual(["断桥", "雨夜"]);
  });

  it("takes the name of a deleted project, and nothing else of it", async () => {
    const source = await createProject("雨夜");
    await ask("project:duplicate", source, "断桥");
    // Gives the copy a picture of its own before it is deleted. The next 断桥 lies at the same path
    // but is 00003, and must not find that picture.
    await ask("asset:upsert", { ...picture, projectId: "00002" });
    await ask("project:delete", join(root, "断桥"));
    const answer = await ask("project:duplicate", source, "断桥");
    expect(answer).toMatchObject({ ok: true, project: { projectId: "00003", path: join(root, "断桥") } });
    expect(await ask("asset:list", "00003")).toEqual([]);
    expect(await ask("project:take-replaced-plan", join(root, "断桥"))).toBeNull();
  });
});

// One character above the limit, a device name that Windows reserves even with an extension, a
// trailing dot that Windows drops, the parent folder, a path separator and a control character.
it.each(["", "x".repeat(121), "con.txt", "a.", "..", "x/y", "a\tb"])("refuses the name “%s”", async (name) => {
  const answer = { ok: false, error: "invalid-name" };
  // The root is no project, yet the answer is about the name: it is judged before the folder is
  // looked up.
  expect(await ask("project:duplicate", root, name)).toEqual(answer);
  expect(await ask("project:rename", root, name)).toEqual(answer);
});

it("renames what the author sees, and not the folder", async () => {
  const folder = await createProject("雨夜");
  expect(await ask("project:rename", folder, "长明")).toMatchObject({
    ok: true,
    project: { name: "长明", path: folder },
  });
  expect((await ask("project:load-document", folder))?.meta).toMatchObject({ name: "长明", version: 3 });
  expect(await listed()).toEqual(["长明"]);
  expect(await ask("project:rename", join(root, "没有"), "长明")).toEqual({ ok: false, error: "not-found" });
});

it("takes an earlier name of a project for no idea of its author's", async () => {
  // With an empty brief, the project's name stands in as the idea. It has to follow the present
  // name, 长明 after the rename and 断桥 in the copy, while an idea the author wrote stays as it is.
  const folder = await createProject("未命名", { creativeBrief: {} });
  const ideaIn = async (path: string) => (await ask("project:load-document", path))?.creative_brief?.rawRequirement;
  await ask("project:rename", folder, "长明");
  await ask("project:duplicate", folder, "断桥");
  expect([await ideaIn(folder), await ideaIn(join(root, "断桥"))]).toEqual(["长明", "断桥"]);
  const told = await createProject("雨夜", { creativeBrief: { rawRequirement: "摆渡人失忆了" } });
  await ask("project:rename", told, "渡口");
  expect(await ideaIn(told)).toBe("摆渡人失忆了");
});

describe("deleting", () => {
  it("moves the folder to the trash and takes the project off the list", async () => {
    const folder = await createProject("雨夜");
    expect(await ask("project:delete", folder)).toEqual({ ok: true });
    expect(application.platform.author.trashed).toEqual([folder]);
    expect(await listed()).toEqual([]);
    expect(await ask("project:delete", folder)).toEqual({ ok: false, error: "not-found" });

    const gone = await createProject("断桥");
    // The folder has gone, but the project is still registered. Deleting it must succeed, or it
    // could never be taken off the list.
    renameSync(gone, join(home, "elsewhere"));
    expect(await ask("project:delete", gone)).toEqual({ ok: true });
  });

  it("takes only the one project that is meant", async () => {
    for (const folder of [root, dirname(root), "/"]) {
      // The root has an error of its own; the folder above it and the root of the disk are refused
      // as a failed operation.
      const error = folder === root ? "protected-path" : "operation-failed";
      expect(await ask("project:delete", folder)).toEqual({ ok: false, error });
    }
    const unregistered = join(root, "别处来的");
    mkdirSync(unregistered);
    // A document alone does not make a folder deletable. It is not registered, so both the
    // project's and the ordinary entry's way of deleting must leave it where it is.
    writeFileSync(join(unregistered, "project.yaml"), "meta: { name: 别处来的 }\n");
    expect(await ask("project:delete", unregistered)).toEqual({ ok: false, error: "not-found" });
    expect(await ask("project:delete-entry", unregistered)).toBe(false);
    expect(readdirSync(unregistered)).toEqual(["project.yaml"]);
    expect(application.platform.author.trashed).toEqual([]);
  });

  it("keeps the project when the trash refuses it", async () => {
    const folder = await createProject("雨夜");
    // Occupies the place where the trash puts its first folder, so the move fails and the project
    // must stay registered.
    writeFileSync(join(home, "trashed-1"), "in the way");
    expect(await ask("project:delete", folder)).toEqual({ ok: false, error: "operation-failed" });
    expect(await listed()).toEqual(["雨夜"]);
  });
});
