import { createHash } from "node:crypto";
import {
  existsSync,
  fsyncSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { followWrittenFiles } from "@tessary/desktop-agent";
import { createMemoryPlatform, type MemoryPlatform } from "@tessary/desktop-host";
import type { EpisodeOutline } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { openProjectDocuments } from "../../../../../../tests/support/project-documents";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { textThreadsInPlace } from "../../../../../../tests/support/text-threads-in-place";
import { createDesktopChannels } from "../../ground/channels/desktop-channels";
import { createToolEvents } from "../../ground/channels/tool-events";
import { createDatabase } from "../../ground/database/connection";
import { type AllowedPaths, createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import { createArrivingFiles } from "../folder-watching/arriving-files";
import { createLastTexts } from "../local-history/last-texts";
import { keepSavedText } from "../local-history/local-history";
import { createEmptyProjectDocument } from "../project-document/new-document";
import type { ProjectDocuments } from "../project-document/project-documents";
import { createProjectRepository, type ProjectRepository } from "../project-registry/project-repository";
import { registerProjectFileIpc } from "./file-channels";
import { createUnsavedTexts, type UnsavedTexts } from "./unsaved-texts";

vi.mock("node:fs", async (original) => {
  const real = await original<typeof import("node:fs")>();
  return { ...real, fsyncSync: vi.fn(real.fsyncSync) };
});

const MANAGED = "Managed project document must be changed through structured project APIs";

followWrittenFiles(keepSavedText);

let home: string;
let projectsRoot: string;
let project: string;
let platform: MemoryPlatform;
let allowedPaths: AllowedPaths;
let database: ReturnType<typeof createDatabase>;
let projectDocuments: ProjectDocuments;
let projectRepository: ProjectRepository;
const textThreads = textThreadsInPlace();
const registerSelfWrite = vi.fn();
const degradeMentionLedgerForChapterFile = vi.fn(async () => undefined);
const forgetChapter = vi.fn();
const followRenamedPictures = vi.fn();
const initRepo = vi.fn(async (_dir: string) => ({ initialized: true }));

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "project-files-")));
  projectsRoot = join(home, "Documents", "Tessary");
  project = join(projectsRoot, "长夜");
  write("project.yaml", "meta: {}");
  platform = createMemoryPlatform({ facts: { userDataDir: home, documentsDir: join(home, "Documents") } });
  const channels = createDesktopChannels(platform.messages);
  const { log } = createRecordedLog();
  allowedPaths = createAllowedPaths(home);
  database = createDatabase({ dataHome: join(home, ".brimel"), resourcesDir: home, log });
  projectRepository = createProjectRepository(database);
  projectDocuments = openProjectDocuments(home);
  projectRepository.ensureProject({ name: "长夜", type: "novel", localFingerprint: project });
  registerProjectFileIpc(channels, {
    home,
    log,
    allowedPaths,
    textThreads,
    toolEvents: createToolEvents(channels),
    projectWatcher: { registerSelfWrite },
    arrivingFiles: createArrivingFiles(0),
    unsavedTexts: createUnsavedTexts(home, { projectRepository, log }),
    lastTexts: createLastTexts(home, log),
    degradeMentionLedgerForChapterFile,
    projectRepository,
    projectDocuments,
    forgetChapter,
    followRenamedPictures,
    gitVersioning: { initRepo },
  });
  const pages = { kind: "dev-server", address: "" } as const;
  await platform.windows.open({ pages, title: "", background: "", scale: 1, bridge: "" });
});
afterEach(() => {
  database.closeDb();
  vi.clearAllMocks();
  rmSync(home, { recursive: true });
});

const ask = (action: string, ...args: unknown[]) => platform.page.request(`project:${action}`, ...args);
const fingerprint = (text: string) => createHash("sha256").update(text).digest("hex");
const changed = () => platform.page.heard.map(({ payload }) => (payload as { path: string }).path);
const inProject = (path: string) => join(project, path);
const read = (path: string) => readFileSync(inProject(path), "utf8");

function write(path: string, content: string | Uint8Array): string {
  const file = join(project, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

function versions(path: string): string[] {
  const folder = inProject(join(".brimel/history", path));
  return existsSync(folder) ? readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8")) : [];
}

it("leaves a chapter of a megabyte to the text thread, and tells the same of it", async () => {
  const run = vi.spyOn(textThreads, "run");
  const text = `# 雨夜\n\n${"雨下了一夜。\n".repeat(60_000)}`;
  const file = write("chapters/全书.md", text);
  expect((await ask("read-file", file)) === text).toBe(true);
  expect(await ask("read-chapters", project)).toMatchObject([{ title: "雨夜", wordCount: 360_003 }]);
  expect(await ask("word-count", project)).toBe(360_003);
  expect(run.mock.calls.map(([{ name }]) => name)).toEqual(["file for page", "text facts"]);
});

describe("editing", () => {
  it("keeps what a chapter held since an earlier start, then only what another program takes out if it is much", async () => {
    const text = "灯亮了。".repeat(500);
    const chapter = write("chapters/001.md", text.slice(0, -1));
    await ask("keep-former-text", chapter, text);
    expect(versions("chapters/001.md")).toEqual([text]);
    await ask("keep-former-text", chapter, text.slice(0, -1));
    expect(versions("chapters/001.md")).toEqual([text]);
    write("chapters/001.md", text.slice(0, 900));
    await ask("keep-former-text", chapter, text.slice(0, -1));
    expect(versions("chapters/001.md")).toEqual([text, text.slice(0, -1)]);
  });

  it("keeps the last words of a chapter that got another name, and that another program then deletes", async () => {
    await ask("write-file", inProject("chapters/001.md"), "灯灭了。");
    renameSync(inProject("chapters/001.md"), inProject("chapters/002.md"));
    rmSync(inProject("chapters/002.md"));
    await ask("keep-former-text", inProject("chapters/002.md"), "灯灭了。");
    expect(versions("chapters/002.md")).toEqual(["灯灭了。"]);
  });

  it("keeps what the author saved last when another program puts something else there", async () => {
    const chapter = write("chapters/001.md", "\uFEFF灯亮了。\r\n");
    await ask("write-file", chapter, "灯灭了。\n");
    for (const others of ["船来了。\n", "船走了。\n"]) {
      const before = String(await ask("read-file", chapter));
      write("chapters/001.md", others);
      await ask("keep-former-text", chapter, before);
    }
    expect(versions("chapters/001.md")).toEqual(["\uFEFF灯亮了。\r\n", "\uFEFF灯灭了。\r\n"]);
  });

  it("saves a chapter, keeps what it replaced, and tells no page of its own save", async () => {
    const chapter = inProject("chapters/001.md");
    expect(await ask("write-file", chapter, "初稿")).toBe(true);
    expect(await ask("write-file", chapter, "二稿")).toBe(true);
    expect(await ask("read-file", chapter)).toBe("二稿");
    expect(versions("chapters/001.md")).toEqual(["初稿", "二稿"]);
    expect(registerSelfWrite).toHaveBeenCalledWith(chapter, expect.stringContaining(".001.md.tmp-"));
    expect(degradeMentionLedgerForChapterFile).toHaveBeenCalledWith(project, "001");
    expect(platform.page.heard).toEqual([]);

    expect(await ask("write-file", chapter, { length: 0 })).toBe(false);
    expect(read("chapters/001.md")).toBe("二稿");
  });

  it("keeps unsaved texts in their folder alone, where no agent or page can write them as files", async () => {
    await ask("keep-unsaved-text", project, "/卷一/001.md", "我写的。");
    expect(await ask("list-unsaved-texts", project)).toEqual([{ path: "/卷一/001.md", text: "我写的。" }]);
    expect(await ask("write-file", inProject(".brimel/unsaved/卷一/001.md"), "别人写的。")).toBe(false);
    await expect(ask("keep-unsaved-text", project, "../../project.yaml", "")).rejects.toThrow("Invalid relative path");
    await ask("keep-unsaved-text", project, "/卷一/001.md", null);
    expect(await ask("list-unsaved-texts", project)).toEqual([]);
  });

  it("keeps unsaved texts at home while the project's disk is away", async () => {
    const keep = (text: string | null) => ask("keep-unsaved-text", project, "/卷一/001.md", text);
    const kept = async () => ((await ask("list-unsaved-texts", project)) as { text: string }[]).map(({ text }) => text);
    await keep("在盘上。");
    renameSync(project, `${project} 的盘`);
    mkdirSync(project);
    await keep("盘不在。");
    expect(readdirSync(project)).toEqual([]);
    rmSync(project, { recursive: true });
    renameSync(`${project} 的盘`, project);
    expect(await kept()).toEqual(["盘不在。"]);
    await keep("盘回来了。");
    expect(await kept()).toEqual(["盘回来了。"]);
    await keep(null);
    expect(await kept()).toEqual([]);
  });

  it("keeps apart what two machines type into one chapter of a shared folder", () => {
    const registration = projectRepository.getProject(project)!;
    const [desktop, laptop] = ["desktop", "laptop"].map((machine) =>
      createUnsavedTexts(join(home, machine), {
        projectRepository: { getProject: () => ({ ...registration, createdAt: machine }) },
        log: createRecordedLog().log,
      }),
    ) as [UnsavedTexts, UnsavedTexts];
    const type = (machine: UnsavedTexts, text: string | null) => machine.keep(project, "/chapters/001.md", text);
    const kept = () => [desktop, laptop].map((machine) => machine.list(project).map(({ text }) => text));

    type(desktop, "灯灭了。");
    expect(kept()).toEqual([["灯灭了。"], ["灯灭了。"]]);
    type(laptop, "船来了。");
    type(desktop, "灯灭了。雾起了。");
    expect(kept()).toEqual([["灯灭了。雾起了。"], ["船来了。"]]);
    type(laptop, null);
    expect(kept()).toEqual([["灯灭了。雾起了。"], ["灯灭了。雾起了。"]]);
    type(desktop, "灯灭了。雾散了。");
    type(laptop, null);
    expect(kept()).toEqual([["灯灭了。雾散了。"], ["灯灭了。雾散了。"]]);
    type(laptop, null);
    expect(kept()).toEqual([[], []]);

    // An earlier version has kept it, and a received project leads to the author's own texts.
    write(".brimel/unsaved/chapters/001.md", "以前的版本留下的。");
    write("../私人/chapters/001.md", "日记");
    symlinkSync(join(projectsRoot, "私人"), inProject(".brimel/unsaved/0123456789abcdef"));
    expect(kept()).toEqual([["以前的版本留下的。"], ["以前的版本留下的。"]]);
    type(desktop, null);
    expect(kept()).toEqual([[], []]);
    expect(read("../私人/chapters/001.md")).toBe("日记");
  });

  it("finds unsaved texts again in a project that another program has renamed meanwhile", async () => {
    const { projectId } = projectRepository.getProject(project) ?? {};
    const renamed = `${project}·改`;
    renameSync(project, renamed);
    await ask("keep-unsaved-text", project, "/卷一/001.md", "写在改名以后。");
    projectRepository.archiveProject(project);
    projectRepository.ensureProject({ projectId, name: "长夜", type: "novel", localFingerprint: renamed });
    // The window has not turned to the new folder yet.
    await ask("keep-unsaved-text", project, "/卷一/001.md", "写在改名以后，还在写。");
    const kept = [{ path: "/卷一/001.md", text: "写在改名以后，还在写。" }];
    expect(await ask("list-unsaved-texts", renamed)).toEqual(kept);
    // Another novel begins in the former folder.
    projectRepository.ensureProject({ name: "长夜", type: "novel", localFingerprint: project });
    expect(await ask("list-unsaved-texts", project)).toEqual([]);
    await ask("keep-unsaved-text", renamed, "/卷一/001.md", null);
    expect(await ask("list-unsaved-texts", renamed)).toEqual([]);
  });

  it("offers unsaved texts at their files when these got other names meanwhile", async () => {
    write("chapters/001.md", "别人改过的。");
    await ask("write-file", inProject("chapters/002.md"), "存过的。");
    write("chapters/003.md", "别的一章。");
    await ask("keep-unsaved-text", project, "/chapters/001.md", "我写的。");
    renameSync(inProject("chapters/002.md"), inProject("chapters/渡口.md"));
    await ask("keep-unsaved-text", project, "/chapters/002.md", "存过的。又写了。");
    await ask("keep-unsaved-text", project, "/chapters/003.md", "这一章删了。");
    mkdirSync(inProject("卷一"));
    renameSync(inProject("chapters/001.md"), inProject("卷一/第一章.md"));
    rmSync(inProject("chapters/003.md"));
    for (const _start of [1, 2]) {
      expect(await ask("list-unsaved-texts", project)).toEqual(
        expect.arrayContaining([
          { path: "/卷一/第一章.md", text: "我写的。" },
          { path: "/chapters/渡口.md", text: "存过的。又写了。" },
          { path: "/chapters/003.md", text: "这一章删了。" },
        ]),
      );
    }
    for (const path of ["/卷一/第一章.md", "/chapters/渡口.md", "/chapters/003.md"]) {
      await ask("keep-unsaved-text", project, path, null);
    }
    expect(await ask("list-unsaved-texts", project)).toEqual([]);
  });

  it("leaves a file alone that holds something else than the page takes it to hold", async () => {
    const chapter = write("chapters/001.md", "别处的改动\r\n");
    const save = (text: string, expected: string) => ask("write-file", chapter, text, fingerprint(expected));
    expect(await save("二稿", "初稿")).toBe(false);
    expect(read("chapters/001.md")).toBe("别处的改动\r\n");
    expect(await save("二稿\n", "别处的改动\n")).toBe(true);
    // Half a character, as some input methods leave behind, is written as another one.
    expect(await save("\ud83d", "二稿\n")).toBe(true);
    expect(await save("三稿", "\ud83d")).toBe(true);

    rmSync(chapter);
    expect(await save("四稿", "三稿")).toBe(false);
    expect(existsSync(chapter)).toBe(false);
    expect(await save("四稿", "")).toBe(true);
  });

  it("leaves a file alone that another program changes during the save", async () => {
    const chapter = write("chapters/001.md", "初稿");
    vi.mocked(fsyncSync).mockImplementationOnce(() => writeFileSync(chapter, "别处的改动"));
    expect(await ask("write-file", chapter, "二稿", fingerprint("初稿"))).toBe(false);
    expect(read("chapters/001.md")).toBe("别处的改动");
  });

  it.each([
    ["Windows", "一\r\n二\r\n三", "一\n二改\n新\n三\n", "一\r\n二改\r\n新\r\n三\r\n"],
    ["a byte-order mark", "\ufeff一\n", "一\n二\n", "\ufeff一\n二\n"],
    ["several programs", "一\r\n二\n三\r\n四\n五\n", "一\n二\n三改\n四\n五\n", "一\r\n二\n三改\n四\n五\n"],
    ["none", "", "一\n二", "一\n二"],
  ])("keeps the line ends of %s", async (_of, former, text, saved) => {
    const note = write("note.md", former);
    expect(await ask("write-file", note, text)).toBe(true);
    expect(read("note.md")).toBe(saved);
  });

  it("reads texts of any encoding, and pictures as bytes", async () => {
    const gbk = write("旧稿.txt", Uint8Array.from([0xb5, 0xda, 0xd2, 0xbb, 0xd5, 0xc2, 0x0d, 0x0a]));
    expect(await ask("read-file", gbk)).toBe("第一章\n");
    expect(await ask("read-file", inProject("missing.md"))).toBeNull();
    expect(await ask("read-file", project)).toBeNull();
    expect(await ask("read-file-binary", write("cover.PNG", "png"))).toEqual({
      base64: Buffer.from("png").toString("base64"),
      mimeType: "image/png",
    });
    expect(await ask("read-file-binary", write("scan.tif", "tif"))).toBeNull();
  });

  it("creates, renames and deletes what the author asks for", async () => {
    expect(await ask("create-entry", inProject("notes/人物.md"), false)).toBe(true);
    expect(await ask("create-entry", inProject("settings/old"), true)).toBe(true);
    for (const name of ["notes/人物.md", "a..b.md", "CON.md", "notes/..", "PROJECT.YAML"]) {
      expect(await ask("create-entry", inProject(name), false)).toBe(false);
    }

    write("notes/人物.md", "林晚");
    expect(await ask("rename-entry", inProject("notes/人物.md"), inProject("notes/主角.md"))).toBe(true);
    write("notes/配角.md", "老周");
    expect(await ask("rename-entry", inProject("notes/配角.md"), inProject("notes/主角.md"))).toBe(false);
    expect(read("notes/主角.md")).toBe("林晚");

    expect(await ask("delete-entry", inProject("notes/主角.md"))).toBe(true);
    expect(await ask("delete-entry", inProject("notes"))).toBe(true);
    expect(await ask("delete-entry", inProject("notes"))).toBe(false);
    expect(existsSync(inProject("notes"))).toBe(false);
    expect([versions("notes/主角.md"), versions("notes/配角.md")]).toEqual([["林晚"], ["老周"]]);
  });

  it("moves and deletes files inside the project only", async () => {
    write("temp/images/generation/夜.png", "a");
    expect(await ask("move-file", project, "temp/images/generation/夜.png", "\\assets\\images\\夜.png")).toBe(
      inProject("assets/images/夜.png"),
    );
    write("b.png", "b");
    await expect(ask("move-file", project, "b.png", "assets/images/夜.png")).rejects.toThrow(
      `Move target already exists: ${inProject("assets/images/夜.png")}`,
    );
    await expect(ask("move-file", project, "../b.png", "b.png")).rejects.toThrow("Invalid relative path");
    await expect(ask("move-file", project, "b.png", "sub/project.yaml")).rejects.toThrow(MANAGED);

    expect(await ask("delete-file", project, "b.png")).toBe(true);
    expect(await ask("delete-file", project, "b.png")).toBe(true);
    expect(await ask("delete-file", project, "assets")).toBe(false);
    symlinkSync(home, inProject("way-out"));
    await expect(ask("delete-file", project, "way-out/a.md")).rejects.toThrow("Path escapes project directory");
  });

  it("never touches a project document or a whole project", async () => {
    const document = inProject("project.yaml");
    const registered = join(home, "Documents", "Tessary", "系列");
    mkdirSync(registered);
    expect(await ask("write-file", document, "")).toBe(false);
    expect(await ask("rename-entry", document, inProject("a.yaml"))).toBe(false);
    expect(await ask("rename-entry", write("a.yaml", ""), inProject("sub/Project.yaml"))).toBe(false);
    expect(await ask("delete-file", project, "project.yaml")).toBe(false);
    for (const path of [document, project, `${project}/.`, projectsRoot]) {
      expect(await ask("delete-entry", path)).toBe(false);
      expect(await ask("rename-entry", path, join(projectsRoot, "moved"))).toBe(false);
    }
    expect(read("project.yaml")).toBe("meta: {}");
    expect(await ask("delete-entry", registered)).toBe(true);
  });

  it("answers nothing about files outside the allowed folders", async () => {
    const diary = join(home, "diary.md");
    writeFileSync(diary, "secret");
    const requests = [
      ["path-exists", diary],
      ["read-file", diary],
      ["write-file", diary, ""],
      ["delete-entry", diary],
      ["rename-entry", inProject("a.md"), diary],
      ["create-entry", join(home, "new.md"), false],
      ["search", home, "secret"],
      ["word-count", home],
      ["copy-cover-image", diary, project],
      ["import-files", home, "", []],
    ] as const;
    for (const [action, ...args] of requests) {
      await expect(ask(action, ...args)).rejects.toThrow("Path outside allowed scope: ");
    }
    expect(readFileSync(diary, "utf8")).toBe("secret");
    expect(await ask("path-exists", project)).toBe(true);
  });
});

describe("chapters", () => {
  const chapter = (id: string, sort_order: number) => ({
    id,
    title: id,
    sort_order,
    summary: `${id}的梗概`,
    sections: [{ id: "s", sort_order: 0, content_file: write(`chapters/${id}.md`, "雨。").slice(project.length + 1) }],
  });
  const episode = (id: string, index: number) => ({ id, index, title: id }) as EpisodeOutline;
  const novel = () => projectDocuments.loadProject(project)?.novel;

  beforeEach(() => {
    const chapters = [chapter("第01章", 0), chapter("第02章", 1), chapter("后记", 2)];
    const document = { ...createEmptyProjectDocument("长夜"), novel: { chapters } };
    projectDocuments.saveProject(project, { ...document, episode_outlines: [episode("e1", 0), episode("e2", 1)] });
  });

  it("keep their episode and all that is noted of them under a new name", async () => {
    expect(await ask("rename-entry", inProject("chapters/第02章.md"), inProject("chapters/灯灭.md"))).toBe(true);
    expect(novel()).toMatchObject({
      chapters: [
        {},
        { id: "灯灭", title: "灯灭", summary: "第02章的梗概", sections: [{ content_file: "chapters/灯灭.md" }] },
        {},
      ],
      episode_chapters: { e1: "第01章", e2: "灯灭" },
    });
    expect(read("chapters/灯灭.md")).toBe("雨。");
  });

  it("leave the ledgers when they are deleted, alone or with their folder", async () => {
    expect(await ask("delete-entry", inProject("chapters/后记.md"))).toBe(true);
    expect(forgetChapter).not.toHaveBeenCalled();
    expect(await ask("delete-entry", inProject("chapters/第02章.md"))).toBe(true);
    expect(forgetChapter.mock.calls).toEqual([[expect.any(String), "e2"]]);
    forgetChapter.mockImplementationOnce(() => {
      throw new Error("database is locked");
    });
    expect(await ask("delete-entry", inProject("chapters"))).toBe(true);
    expect(forgetChapter).toHaveBeenLastCalledWith(expect.any(String), "e2");
    expect(novel()?.episode_chapters).toEqual({ e1: "第01章", e2: "第02章" });
  });

  it("leave the ledgers also when their episode has left the outline before", async () => {
    const document = projectDocuments.loadProject(project);
    if (!document) throw new Error("no document");
    projectDocuments.saveProject(project, { ...document, episode_outlines: [episode("e1", 0)] });
    forgetChapter.mockClear();
    await ask("delete-entry", inProject("chapters/第02章.md"));
    expect(forgetChapter.mock.calls).toEqual([[expect.any(String), "e2"]]);
  });

  it("lie in a folder that keeps its name", async () => {
    expect(await ask("rename-entry", inProject("chapters"), inProject("正文"))).toBe(false);
    expect(existsSync(inProject("chapters/第01章.md"))).toBe(true);
  });
});

describe("pictures", () => {
  const picture = (text: string) => Buffer.from(text).toString("base64");

  it("keep their bytes when another one of the same name arrives", async () => {
    const paste = (text: string) =>
      ask("save-base64-image", project, {
        directory: "inbox/images",
        b64Json: picture(text),
        mimeType: "image/jpeg",
        fileName: "image",
        notify: true,
      });
    expect(await paste("一")).toEqual({
      relativePath: "inbox/images/image.jpg",
      fullPath: inProject("inbox/images/image.jpg"),
      fileName: "image.jpg",
    });
    expect(await paste("二")).toMatchObject({ relativePath: "inbox/images/image-1.jpg" });
    expect(await paste("一")).toMatchObject({ relativePath: "inbox/images/image.jpg" });
    expect([read("inbox/images/image.jpg"), read("inbox/images/image-1.jpg")]).toEqual(["一", "二"]);
    expect(changed()).toEqual(["/inbox/images/image.jpg", "/inbox/images/image-1.jpg", "/inbox/images/image.jpg"]);
  });

  it.each([
    ["cover art.PNG", "image/png", "cover-art.PNG"],
    ["logo.svg", "image/svg+xml", "logo.svg"],
    ["..", undefined, "image.png"],
    ["夜/雨", "image/webp", "夜-雨.webp"],
    [undefined, "image/jpeg", expect.stringMatching(/^image-\d+\.jpg$/)],
  ])("named %s of type %s are saved as %s", async (fileName, mimeType, saved) => {
    const request = { directory: "assets/images", b64Json: picture("a"), mimeType, fileName };
    expect(await ask("save-base64-image", project, request)).toMatchObject({ fileName: saved });
    expect(platform.page.heard).toEqual([]);
  });

  it("go into the folders for pictures only", async () => {
    const request = { directory: "chapters", b64Json: picture("a") };
    await expect(ask("save-base64-image", project, request)).rejects.toThrow("Invalid image directory");
  });

  it("replace the former cover and no other file", async () => {
    for (const name of ["cover.png", "Cover.webp", "cover.md", "cover.psd"]) write(name, name);
    const source = write("assets/夜.JPG", "夜");
    expect(await ask("copy-cover-image", source, project)).toBe(inProject("cover.JPG"));
    expect(readdirSync(project).sort()).toEqual(["assets", "cover.JPG", "cover.md", "cover.psd", "project.yaml"]);
    // The project's own picture, chosen again.
    const own = write("Cover.JPG", "自选");
    expect(await ask("copy-cover-image", own, project)).toBe(inProject("cover.JPG"));
    expect([read("cover.JPG"), read("Cover.JPG")]).toEqual(["自选", "自选"]);
  });
});

describe("a new project's folder", () => {
  it("lies in the projects root and is under version management", async () => {
    initRepo.mockRejectedValueOnce(new Error("no space"));
    expect(await ask("create-directory", undefined, "新书")).toBe(join(projectsRoot, "新书"));
    expect(await ask("create-directory", join(projectsRoot, "系列"), "新书")).toBe(join(projectsRoot, "系列", "新书"));
    expect(await ask("create-directory", "", "新书")).toBe(join(projectsRoot, "新书"));
    expect(initRepo).toHaveBeenLastCalledWith(join(projectsRoot, "新书"));
    expect(existsSync(join(projectsRoot, "系列", "新书"))).toBe(true);
  });

  it.each([
    [" ", "项目名称为空"],
    [null, "项目名称为空"],
    ["..", "项目名称不能是相对路径段（..）"],
    ["a/b", "名称含 Windows 非法字符"],
    ["夜".repeat(61), "名称超出长度上限"],
  ])("cannot be named %s", async (name, message) => {
    await expect(ask("create-directory", undefined, name)).rejects.toThrow(message);
    await expect(ask("create-directory", home, "新书")).rejects.toThrow("Chosen location is outside the projects root");
  });
});

describe("imports", () => {
  const outside = (path: string, content = path) => {
    const file = join(home, "Downloads", path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
    return file;
  };

  it("copy files and folders under free names", async () => {
    write("notes/notes.md", "mine");
    write("notes/notes-1.md", "mine too");
    const sources = [outside("notes.md"), outside("设定/人物/.draft.md"), outside(".env"), join(home, "missing.md")];
    sources[1] = join(home, "Downloads", "设定");
    expect(await ask("import-files", project, "/notes", sources)).toEqual(["/notes/notes-2.md", "/notes/设定"]);
    expect(read("notes/notes-2.md")).toBe("notes.md");
    expect(read("notes/设定/人物/.draft.md")).toBe("设定/人物/.draft.md");
    expect(readdirSync(inProject("notes")).sort()).toEqual(["notes-1.md", "notes-2.md", "notes.md", "设定"]);
    expect(changed()).toEqual(["/notes/notes-2.md", "/notes/设定"]);

    // A document of the inbox has its text beside it.
    const documents = ["设定.docx", "设定.pdf", "设定.MD"].map((name) => outside(name));
    expect(await ask("import-files", project, "inbox", documents)).toEqual([
      "/inbox/设定.docx",
      "/inbox/设定-1.pdf",
      "/inbox/设定-2.MD",
    ]);

    rmSync(inProject("project.yaml"));
    expect(await ask("import-files", project, "/", [outside("project.yaml")])).toEqual([]);
    await expect(ask("import-files", project, "../other", sources)).rejects.toThrow("Invalid relative path");
  });

  it("make an old manuscript's folder the chapters of a new work, and no other work's", async () => {
    mkdirSync(inProject("chapters"), { recursive: true });
    const manuscript = dirname(outside("chapters/001.md"));
    expect(await ask("import-files", project, "/", [manuscript, manuscript])).toEqual(["/chapters", "/chapters-1"]);
    expect(read("chapters/001.md")).toBe("chapters/001.md");
  });

  it("say what was refused when only some kinds are allowed", async () => {
    const large = outside("large.txt");
    truncateSync(large, 50 * 1024 * 1024 + 1);
    const sources = [outside("a.TXT"), outside("b.zip"), large, join(home, "Downloads")];
    const many = Array.from({ length: 98 }, (_, at) => join(home, `missing-${at}.txt`));
    expect(await ask("import-files", project, "inbox", [...sources, ...many], ["txt", " .MD"])).toEqual({
      imported: ["/inbox/a.TXT"],
      rejected: [
        "missing-96.txt (超过单批 100 个上限)",
        "missing-97.txt (超过单批 100 个上限)",
        "b.zip",
        "large.txt (超过 50MB 上限)",
        "Downloads",
      ],
    });
    expect(await ask("import-files", project, "inbox", null, ["txt"])).toEqual({ imported: [], rejected: [] });
    expect(await ask("import-files", project, "inbox", null, [])).toEqual([]);
  });

  it("leave the author's keys where they are, also inside a folder or behind a link", async () => {
    const key = join(home, ".ssh", "id_ed25519");
    mkdirSync(dirname(key));
    writeFileSync(key, "key");
    mkdirSync(join(home, ".brimel", "model"), { recursive: true });
    const link = join(home, "harmless.md");
    symlinkSync(key, link);
    outside("note.md");
    expect(await ask("import-files", project, "", [key, link, "/etc/hosts"])).toEqual([]);

    const elsewhere = allowedPaths.allowPath(mkdtempSync(join(tmpdir(), "project-elsewhere-")));
    try {
      expect(await ask("import-files", elsewhere, "", [home])).toEqual([`/${basename(home)}`]);
      const copy = join(elsewhere, basename(home));
      expect(readdirSync(copy).sort()).toEqual([".brimel", "Documents", "Downloads"]);
      expect(readdirSync(join(copy, ".brimel"))).not.toContain("model");
    } finally {
      rmSync(elsewhere, { recursive: true });
    }
  });
});

it("counts the characters of the work, of every chapter however many there are", async () => {
  for (let chapter = 0; chapter < 600; chapter++) write(`chapters/${chapter}.md`, "夜 雨\n");
  for (const path of ["inbox/资料.md", "materials/名著.txt", ".brimel/a.md", "node_modules/a.md", "a.yaml"])
    write(path, "资料");
  write("大纲.TXT", "  开端  ");
  expect(await ask("word-count", project)).toBe(1202);
  write("chapters/0.md", "夜雨声烦了");
  rmSync(inProject("chapters/1.md"));
  expect(await ask("word-count", project)).toBe(1203);
});
