/*
 * Runs the version operations on real folders and lets the git program check what they wrote.
 * Before each test a fresh project is laid out below a temporary home, and the shared variables
 * are pointed at it; nested setups add files and first versions on top. The tests then edit files,
 * make, switch or restore versions, and compare the answers, the folder and git's own output. The
 * last group sends its requests through registerGitIpc on an in-memory platform, so that path
 * checks, fallbacks, log entries and events take part.
 */
import { execFileSync } from "node:child_process";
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
import { dirname, join } from "node:path";
import { createMemoryPlatform, type MemoryPlatform } from "@tessary/desktop-host";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { textThreadsInPlace } from "../../../../../../tests/support/text-threads-in-place";
import { createDesktopChannels } from "../../ground/channels/desktop-channels";
import { createToolEvents } from "../../ground/channels/tool-events";
import { createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import { createFileMoves, type FileMoves } from "../local-history/move-into-place";
import { registerGitIpc } from "./git-channels";
import { createGitVersioning, type GitVersioning } from "./git-versioning";

let home: string;
let project: string;
let versions: GitVersioning;
let fileMoves: FileMoves;
const textThreads = textThreadsInPlace();
const notifyGitChanged = vi.fn();
const { log, entries } = createRecordedLog();

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "versions-"));
  // Two folders lie between home and the project, so a test can turn home into a repository that
  // holds more than the project.
  project = join(home, "Documents", "Tessary", "长夜");
  mkdirSync(project, { recursive: true });
  fileMoves = createFileMoves(home, log);
  versions = createGitVersioning({ fileMoves, toolEvents: { notifyGitChanged }, textThreads, log });
  notifyGitChanged.mockClear();
  // The array is shared by all tests, so it is emptied in place rather than replaced.
  entries.length = 0;
});
afterEach(() => rmSync(home, { recursive: true }));

/**
 * Creates missing parent folders first. Passing another folder writes outside the project, which
 * the tests of larger repositories need.
 */
function write(path: string, text: string, folder = project) {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
}
const read = (path: string, folder = project) => readFileSync(join(folder, path), "utf8");

/** The git program reads what we write. */
const git = (folder: string, ...args: string[]) =>
  execFileSync("git", ["-c", "user.name=友", "-c", "user.email=a@b", "-c", "core.quotepath=off", ...args], {
    cwd: folder,
    encoding: "utf8",
    stdio: ["ignore", "pipe", "pipe"],
  });

describe("a new project", () => {
  it("has its first version once there is something to record", async () => {
    expect(await versions.initRepo(project)).toEqual({ initialized: true });
    expect(await versions.currentBranch(project)).toBe("main");
    // A repository without any version gives an empty list, not an error, and its branch already
    // has a name.
    expect(await versions.listCommits(project, 50)).toEqual([]);

    write("project.yaml", "meta: {}");
    expect(await versions.commitProjectCreateNode(project)).toEqual({ committed: true });
    // Nothing changed since the call above, so no second version is made.
    expect(await versions.commitProjectCreateNode(project)).toEqual({ committed: false });
    // A folder inside an existing repository gets none of its own.
    expect(await versions.initRepo(join(project, "chapters"))).toEqual({ initialized: false });
    // The author is Tessary and not the user.name that the helper hands to git, since the version
    // was made without the git program.
    expect(git(project, "log", "--format=%an %s %D")).toBe("Tessary 项目创建 HEAD -> main\n");
    // Of all the calls above only the one that recorded something announces a change.
    expect(notifyGitChanged).toHaveBeenCalledTimes(1);
  });

  it("keeps what the folder already held, but nothing that git ignores", async () => {
    write("第一章.md", "雨");
    write(".gitignore", "*.log\n");
    write("run.log", "");
    await versions.initRepo(project);
    // With -z git ends each name with a null byte and does not quote it. The ignore file itself is
    // recorded, run.log is not.
    expect(git(project, "ls-files", "-z")).toBe(".gitignore\0第一章.md\0");
    // Home belongs to no repository, which counts as nothing to commit rather than as a failure.
    expect(await versions.commitProjectCreateNode(home)).toEqual({ committed: false });
  });
});

describe("the timeline", () => {
  beforeEach(async () => {
    write("chapters/ch-1.md", "雨");
    write("chapters/ch-2.md", "灯");
    write("旧稿/a.md", "");
    await versions.initRepo(project);
  });

  it("shows the versions of all branches with their tags, and what each changed", async () => {
    write("chapters/ch-1.md", "雨停了");
    rmSync(join(project, "旧稿"), { recursive: true });
    write("chapters/ch-3.md", "");
    const draft = await versions.createNode(project, " 初稿\n", "初稿-1");
    // The author may make a version without any change. It differs from restoring, which makes
    // none when nothing differs.
    const same = await versions.createNode(project, "再存一次");
    await versions.createBranch(project, "结局二", draft.oid);
    await versions.checkoutBranch(project, "结局二");
    const other = await versions.createNode(project, "另一个结局");
    // An annotated tag is an object of its own that points to the version, so the tag must be
    // followed to its commit before it can be matched.
    git(project, "tag", "-a", "定稿", "-m", "", other.oid);

    const commits = await versions.listCommits(project, 50);
    // The four are the first version, the two made on main and the one on the other branch. The
    // draft belongs to both branches and is listed once.
    expect(commits).toHaveLength(4);
    const byId = new Map(commits.map((commit) => [commit.oid, commit]));
    // The message was given with a space before and a line break after it; both are trimmed.
    expect(byId.get(draft.oid)).toMatchObject({ message: "初稿", author: "Tessary", tag: "初稿-1" });
    expect(byId.get(same.oid)).not.toHaveProperty("tag");
    expect(byId.get(other.oid)).toMatchObject({ parents: [draft.oid], tag: "定稿" });
    // The depth counts for each branch: 1 gives the newest version of main and the newest of the
    // other branch.
    expect(await versions.listCommits(project, 1)).toHaveLength(2);

    // Folders are listed beside their files. A folder counts as modified when something in it
    // changed, and as deleted when its last file went.
    expect(await versions.getCommitDiff(project, draft.oid)).toEqual([
      { filepath: "chapters", status: "modified" },
      { filepath: "chapters/ch-1.md", status: "modified" },
      { filepath: "chapters/ch-3.md", status: "added" },
      { filepath: "旧稿", status: "deleted" },
      { filepath: "旧稿/a.md", status: "deleted" },
    ]);
    expect(await versions.getCommitDiff(project, same.oid)).toEqual([]);
    const [first = ""] = byId.get(draft.oid)?.parents ?? [];
    // The first version has no parent to compare with, so all it holds counts as added.
    expect(await versions.getCommitDiff(project, first)).toContainEqual({ filepath: "旧稿/a.md", status: "added" });

    expect(await versions.getFileAtCommit(project, first, "chapters/ch-1.md")).toBe("雨");
    expect(await versions.getFileAtCommit(project, first, "chapters/ch-3.md")).toBeNull();
    // The check prints nothing when each object is well formed and can be reached.
    expect(git(project, "fsck", "--strict")).toBe("");
  });

  it("makes no version under a name that git refuses or already has", async () => {
    await versions.createNode(project, "一", "v1");
    await expect(versions.createNode(project, "二", "v1")).rejects.toThrow("“v1”已经用过了");
    await expect(versions.createNode(project, "二", "第 二 稿")).rejects.toThrow("不能用作名称");
    // A name with dots and slashes could otherwise lead out of the folder that holds the branches.
    await expect(versions.createBranch(project, "../../HEAD", "HEAD")).rejects.toThrow("不能用作名称");
    await expect(versions.createBranch(project, "旧", "没有这个版本")).rejects.toThrow("没有这个版本");
    await expect(versions.checkoutBranch(project, "没有")).rejects.toThrow("没有名为“没有”的分支");
    // Only the first version and “一” exist: a refused tag must not leave a version without its
    // name behind.
    expect(await versions.listCommits(project, 50)).toHaveLength(2);
  });

  it("loses no version when two are made at once", async () => {
    // If both took the same parent, the later one would push the other out of the branch's log.
    await Promise.all([versions.createNode(project, "一"), versions.createNode(project, "二")]);
    // Which of the two comes first is not fixed, so the messages are sorted before comparing.
    expect(git(project, "log", "--format=%s").trim().split("\n").sort()).toEqual(["一", "二", "开启版本管理"]);
  });

  it("counts what is in no version yet", async () => {
    expect(await versions.statusCount(project)).toBe(0);
    write("chapters/ch-1.md", "改");
    write("new.md", "");
    rmSync(join(project, "chapters/ch-2.md"));
    // Once staged, the file is known to the index but still in no version, so it has to be counted
    // all the same.
    git(project, "add", "new.md");
    // One changed, one new and one deleted file make three.
    expect(await versions.statusCount(project)).toBe(3);
    await versions.createNode(project, "存");
    expect(git(project, "status", "--short")).toBe("");
  });

  it("sees a change of the same length that follows at once", async () => {
    // Each text is one character of three bytes, so the size stays the same and the time stamp may
    // too. This is why findChanges lists entries as new as the newest one as touched without
    // comparing them.
    for (const text of ["雨", "灯", "夜", "岛"]) {
      write("chapters/ch-1.md", text);
      const { oid } = await versions.createNode(project, text);
      expect(git(project, "show", `${oid}:chapters/ch-1.md`)).toBe(text);
    }
  });

  it("leaves a repository inside the project to its own versions", async () => {
    const notes = join(project, "notes");
    write("a.md", "笔记", notes);
    git(notes, "init", "-q");
    git(notes, "add", ".");
    // The inner repository needs a version of its own before git can add it to the outer one as a
    // single entry.
    git(notes, "commit", "-qm", "笔记");
    git(project, "add", "notes");
    await versions.createNode(project, "存");
    write("a.md", "改", notes);
    expect(await versions.statusCount(project)).toBe(0);
    await versions.createNode(project, "再存");
    // Mode 160000 marks an entry that names a commit of another repository. Two versions later it
    // is still that, and not a folder with files.
    expect(git(project, "ls-tree", "HEAD", "notes")).toMatch(/^160000 commit /);
  });

  it("takes unsaved work along to another branch where both have the same text", async () => {
    const [start] = await versions.listCommits(project, 1);
    await versions.createBranch(project, "旧", start?.oid ?? "");
    // The new version changes one file, adds a folder and removes another, so the switch has to do
    // all three in reverse. The file edited afterwards is the same in both branches.
    write("chapters/ch-1.md", "新");
    write("新/a.md", "新");
    rmSync(join(project, "旧稿"), { recursive: true });
    await versions.createNode(project, "新");
    write("chapters/ch-2.md", "还没保存");

    await versions.checkoutBranch(project, "旧");
    expect([read("chapters/ch-1.md"), read("chapters/ch-2.md"), read("旧稿/a.md")]).toEqual(["雨", "还没保存", ""]);
    // The folder goes as well once the switch has removed its last file.
    expect(existsSync(join(project, "新"))).toBe(false);
    // The blank before the M says that the index agrees with the branch; only the file in the
    // folder differs, as an unsaved edit should.
    expect(git(project, "status", "--short", "--branch")).toBe("## 旧\n M chapters/ch-2.md\n");
    await versions.checkoutBranch(project, "main");
    expect(git(project, "status", "--short", "--branch")).toBe("## main\n M chapters/ch-2.md\n");
  });

  it("does not switch branches over unsaved work", async () => {
    const [start] = await versions.listCommits(project, 1);
    write("chapters/ch-1.md", "新");
    await versions.createNode(project, "新");
    await versions.createBranch(project, "旧", start?.oid ?? "");
    // Now the file has three texts: one on main, one on the other branch and one in no version.
    // Switching would lose the third.
    write("chapters/ch-1.md", "还没保存");
    await expect(versions.checkoutBranch(project, "旧")).rejects.toThrow("chapters/ch-1.md。请先创建一个版本");
    expect(read("chapters/ch-1.md")).toBe("还没保存");
    // Moves HEAD off the branch to a bare commit and drops the unsaved edit. Without a branch the
    // answer is the word HEAD.
    git(project, "checkout", "-f", "--detach");
    expect(await versions.currentBranch(project)).toBe("HEAD");
  });
});

describe("restoring", () => {
  let first: string;
  beforeEach(async () => {
    write("chapters/ch-1.md", "雨");
    write("chapters/ch-2.md", "灯");
    await versions.initRepo(project);
    // Must be read before the second version is made, while the newest is still the first.
    [{ oid: first } = { oid: "" }] = await versions.listCommits(project, 1);
    // The second version differs in three ways: one file has another text, one is new and one is
    // gone.
    write("chapters/ch-1.md", "雨停了");
    write("新/a.md", "新");
    rmSync(join(project, "chapters/ch-2.md"));
    await versions.createNode(project, "二");
  });
  // The local history keeps a folder for each file path, with one file in it for each text that
  // was replaced.
  const historyOf = (path: string) =>
    readdirSync(join(project, ".brimel/history", path)).map((name) => read(`.brimel/history/${path}/${name}`));

  it("brings a version back as a new one and keeps what it replaced", async () => {
    write("chapters/ch-1.md", "没存过的一句");
    write("笔记.md", "从不在版本里");
    await versions.restoreVersion(project, first, "恢复到一");

    expect([read("chapters/ch-1.md"), read("chapters/ch-2.md")]).toEqual(["雨", "灯"]);
    expect(existsSync(join(project, "新/a.md"))).toBe(false);
    // A file that is in no version is not the restore's to remove.
    expect(read("笔记.md")).toBe("从不在版本里");
    // What is kept is the text found in the folder, not the one of the last version, which git
    // still holds.
    expect(historyOf("chapters/ch-1.md")).toEqual(["没存过的一句"]);
    expect(historyOf("新/a.md")).toEqual(["新"]);
    // The new version has exactly the content of the first, though it follows the second in the
    // log.
    expect(git(project, "diff", "--stat", first, "HEAD")).toBe("");
    expect(git(project, "log", "--format=%s")).toBe("恢复到一\n二\n开启版本管理\n");
    expect(git(project, "status", "--short")).toBe("?? 笔记.md\n");
    // The folder in which the restore prepares its files is gone once they are in place.
    expect(existsSync(join(project, ".brimel/restore"))).toBe(false);
  });

  it("makes no version when nothing differs", async () => {
    const [head] = await versions.listCommits(project, 1);
    // The answer is the version that is already there, so the caller gets a valid oid either way.
    expect(await versions.restoreVersion(project, head?.oid ?? "", "恢复")).toEqual({ oid: head?.oid });
    expect(await versions.listCommits(project, 50)).toHaveLength(2);
  });

  it("changes nothing when a file stands in the way", async () => {
    rmSync(join(project, "chapters"), { recursive: true });
    // The first version needs a folder of this name for its two chapters.
    write("chapters", "一个文件");
    await expect(versions.restoreVersion(project, first, "恢复")).rejects.toThrow("“chapters”占着");
    expect(read("chapters")).toBe("一个文件");
    // Restoring would have removed this file, so its presence shows that nothing was moved before
    // the refusal.
    expect(read("新/a.md")).toBe("新");
  });

  it("leaves every file where it was when one cannot take its place", () => {
    const workshop = fileMoves.openWorkshop(project, "restore");
    writeFileSync(join(workshop.path, "fresh-0"), "雨");
    // The first two moves could succeed; the third names a file that the workshop does not have,
    // so the whole list must be undone.
    const moves = [
      { path: "chapters/ch-1.md", fresh: "fresh-0" },
      { path: "新/a.md", fresh: null },
      { path: "chapters/ch-2.md", fresh: "gone" },
    ];
    expect(() => fileMoves.moveIntoPlace(workshop, moves)).toThrow("ENOENT");
    expect([read("chapters/ch-1.md"), read("新/a.md")]).toEqual(["雨停了", "新"]);
    // Undoing also returns the prepared file to the workshop.
    expect(readFileSync(join(workshop.path, "fresh-0"), "utf8")).toBe("雨");
    // A list that was undone must leave nothing that a later start would take for unfinished and
    // carry out.
    fileMoves.finishInterruptedMoves(project);
    expect(read("chapters/ch-1.md")).toBe("雨停了");
  });
});

it("restores only the project in a repository that holds more", async () => {
  git(home, "init", "-q", "-b", "main");
  write("diary.md", "一", home);
  // This neighbour's name begins with the project's whole name, so comparing paths without the
  // closing slash would take it for part of the project.
  write("Documents/Tessary/长夜二/a.md", "一", home);
  git(home, "add", ".");
  // Committed before the project has a file, so this version does not contain it.
  git(home, "commit", "-qm", "项目之前");
  write("a.md", "一");
  const { oid } = await versions.createNode(project, "一");
  write("a.md", "二");
  write("diary.md", "没存过", home);
  write("Documents/Tessary/长夜二/a.md", "没存过", home);

  await versions.restoreVersion(project, oid, "恢复");
  expect(read("a.md")).toBe("一");
  expect(read("diary.md", home)).toBe("没存过");
  expect(read("Documents/Tessary/长夜二/a.md", home)).toBe("没存过");
  // HEAD already held the version asked for, so only the file came back and no third version was
  // made. HEAD~ is therefore the one from before the project.
  expect(await versions.listCommits(project, 50)).toHaveLength(2);
  await expect(versions.restoreVersion(project, `${git(home, "rev-parse", "HEAD~")}`.trim(), "恢复")).rejects.toThrow(
    "还没有该项目",
  );
});

it("records and counts only the project in a repository that holds more", async () => {
  git(home, "init", "-q", "-b", "main");
  write("diary.md", "一", home);
  git(home, "add", "diary.md");
  git(home, "commit", "-qm", "日记");
  write("diary.md", "二", home);
  write("letter.md", "草稿", home);
  write("notes.md", "", home);
  // Leaves home with a changed, a staged and an unknown file, none of which belongs to the
  // project.
  git(home, "add", "letter.md");
  write("a.md", "一");
  expect(await versions.statusCount(project)).toBe(1);
  await versions.createNode(project, "一");
  // The letter was staged too, so a version built from the whole index would have included it.
  expect(git(home, "show", "--format=", "--name-only").trim()).toBe("Documents/Tessary/长夜/a.md");
  // All three keep the state they had before, the staged one included.
  expect(git(home, "status", "--short")).toBe(" M diary.md\nA  letter.md\n?? notes.md\n");
  expect(await versions.statusCount(project)).toBe(0);

  rmSync(join(project, "a.md"));
  await versions.createNode(project, "二");
  // With its only file gone, the project's folder and the two above it leave the version too, as
  // git records no empty folders.
  expect(git(home, "ls-tree", "--name-only", "HEAD")).toBe("diary.md\n");
  expect(git(home, "fsck", "--strict", "--no-dangling")).toBe("");
});

describe("conversations", () => {
  const talk = ".brimel/sessions/s1.jsonl";

  it("are in no version, also where there is no ignore file", async () => {
    write("a.md", "一");
    write(talk, "你好");
    await versions.initRepo(project);
    expect(git(project, "ls-files")).toBe("a.md\n");
    // Not even counted as new, though no ignore file names it.
    expect(await versions.statusCount(project)).toBe(0);
  });

  it("go on when a version or branch that still holds them comes back", async () => {
    await versions.initRepo(project);
    write("a.md", "一");
    write(talk, "你好");
    // Git itself records the conversation here, which gives a version that still holds one.
    git(project, "add", "-A", "-f");
    git(project, "commit", "-qm", "一");
    git(project, "branch", "旧");
    const oid = git(project, "rev-parse", "HEAD").trim();
    write(talk, "你好\n接着写");
    write("a.md", "二");
    const second = await versions.createNode(project, "二");
    // The next version leaves the conversation out, while the file stays in the folder.
    expect(git(project, "ls-tree", "-r", "--name-only", "HEAD")).toBe("a.md\n");
    // The conversation did leave the version, but the author is not shown that as a change.
    expect(await versions.getCommitDiff(project, second.oid)).toEqual([{ filepath: "a.md", status: "modified" }]);

    await versions.restoreVersion(project, oid, "恢复");
    // The document goes back to its old text; the conversation keeps the line written since.
    expect([read("a.md"), read(talk)]).toEqual(["一", "你好\n接着写"]);
    expect(git(project, "ls-tree", "-r", "--name-only", "HEAD")).toBe("a.md\n");
    await versions.checkoutBranch(project, "旧");
    expect(read(talk)).toBe("你好\n接着写");
    // The branch holds the shorter conversation, and the difference to the folder is not counted
    // as unsaved work.
    expect(await versions.statusCount(project)).toBe(0);
    await versions.checkoutBranch(project, "main");
    expect(read(talk)).toBe("你好\n接着写");
  });
});

it("keeps the project document when a version or branch from before the project comes back", async () => {
  write("a.md", "一");
  git(project, "init", "-q", "-b", "main");
  git(project, "add", "-A");
  git(project, "commit", "-qm", "项目之前");
  git(project, "branch", "旧");
  const oid = git(project, "rev-parse", "HEAD").trim();
  // Neither file is in the older version, but only b.md may vanish with the return to it.
  write("project.yaml", "meta: {}");
  write("b.md", "二");
  await versions.createNode(project, "二");

  await versions.restoreVersion(project, oid, "恢复");
  expect([existsSync(join(project, "b.md")), read("project.yaml")]).toEqual([false, "meta: {}"]);
  await versions.checkoutBranch(project, "旧");
  expect(read("project.yaml")).toBe("meta: {}");
  // The older branch does not know the document, so git sees it as a new file there.
  expect(git(project, "status", "--short")).toBe("?? project.yaml\n");
  await versions.checkoutBranch(project, "main");
  // The restored version on main contains the document although the version it came from did not.
  expect(git(project, "status", "--short")).toBe("");
});

describe("a repository that came from somebody else", () => {
  beforeEach(async () => {
    write("a.md", "雨");
    await versions.initRepo(project);
  });

  it("says that its index is damaged, and shows its versions all the same", async () => {
    const index = join(project, ".git/index");
    // An index starts with 12 bytes of header, and 62 bytes of the first entry stand before its
    // path. The cut at 78 ends right after the four bytes of a.md, which are overwritten, so the
    // path has no end and the rest is missing.
    const damaged = readFileSync(index)
      .subarray(0, 12 + 62 + 4)
      .fill(1, 12 + 62);
    const takeIndex = [
      () => writeFileSync(index, damaged),
      () => writeFileSync(index, damaged.subarray(0, 30)),
      () => execFileSync("mkfifo", [index]),
    ];
    for (const [at, take] of takeIndex.entries()) {
      // The pipe cannot be created over an existing file, so the former index goes first.
      rmSync(index);
      take();
      // The first two are read and found damaged. The pipe is refused before reading, which would
      // otherwise wait forever.
      await expect(versions.createNode(project, "二")).rejects.toThrow(at < 2 ? "索引已损坏" : "Not a regular file");
      // Listing versions does not need the index, so it works in each of the three cases.
      expect(await versions.listCommits(project, 50)).toHaveLength(1);
    }
  });

  it("writes nothing into the versions of another work", async () => {
    write("project.yaml", "meta: {}");
    await versions.createNode(project, "二");
    const received = join(project, "..", "来稿");
    mkdirSync(received);
    writeFileSync(join(received, "b.md"), "别人的");
    // Two ways for a folder to use its neighbour's repository: a .git file that names it, and a
    // link to it. A version made there would land among the project's own.
    for (const point of [
      () => writeFileSync(join(received, ".git"), "gitdir: ../长夜/.git\n"),
      () => symlinkSync(join(project, ".git"), join(received, ".git")),
    ]) {
      // Removes only the file or link, not the repository behind it. In the first round there is
      // none yet, hence force.
      rmSync(join(received, ".git"), { force: true });
      point();
      await expect(versions.createNode(received, "三")).rejects.toThrow("另一个文件夹");
    }
    expect(git(project, "status", "--short")).toBe("");
    expect(await versions.listCommits(project, 50)).toHaveLength(2);
  });

  it("gives no object that takes all memory, loose or packed", async () => {
    // 80,000,000 equal bytes exceed the limit of 64 MiB, which is 67,108,864, yet shrink to so few
    // on the disk that twenty times their size stays below it. The fixed limit therefore decides.
    write("b.md", "\0".repeat(80_000_000));
    git(project, "add", "b.md");
    git(project, "commit", "-qm", "二");
    const [{ oid } = { oid: "" }] = await versions.listCommits(project, 50);
    // The first round reads loose objects; the second has git gather them into a pack, which is
    // read another way.
    for (const pack of [() => "", () => git(project, "gc", "-q")]) {
      pack();
      // One object over the limit must not keep the others in the same version from being read.
      expect(await versions.getFileAtCommit(project, oid, "a.md")).toBe("雨");
      expect(await versions.getFileAtCommit(project, oid, "b.md")).toBeNull();
    }
  });
});

describe("the pages' requests", () => {
  const rewritten: string[] = [];
  const notePlanChosen = vi.fn();
  let platform: MemoryPlatform;
  beforeEach(async () => {
    platform = createMemoryPlatform({ facts: { userDataDir: home, documentsDir: home } });
    await platform.windows.open({
      pages: { kind: "dev-server", address: "" },
      title: "",
      background: "",
      scale: 1,
      bridge: "",
    });
    const channels = createDesktopChannels(platform.messages);
    const toolEvents = createToolEvents(channels);
    // Replaces the instance of the outer setup, whose events end in a mock, by one whose events
    // reach the page.
    versions = createGitVersioning({ fileMoves, toolEvents, textThreads, log });
    const degradeMentionLedgerForChapterFile = async (_project: string, id: string) => void rewritten.push(id);
    const allowedPaths = createAllowedPaths(home);
    const noteGoneChapters = async () => void rewritten.push("gone");
    const ledgers = { degradeMentionLedgerForChapterFile, noteGoneChapters };
    const needs = { versions, allowedPaths, toolEvents, ...ledgers, log };
    registerGitIpc(channels, { ...needs, projectDocuments: { notePlanChosen } });
  });

  it("tell the ledgers which chapters a return to a version has given another text", async () => {
    await platform.page.request("git:init", project);
    write("chapters/001.md", "灯在树下。");
    write("chapters/002.md", "雨停了。");
    const { oid } = (await platform.page.request("git:create-node", project, "一")) as { oid: string };
    // Only the first chapter differs from the version, so the second must not be reported.
    write("chapters/001.md", "灯在江底。");
    await platform.page.request("git:restore-version", project, oid, "恢复");
    // The reply does not wait for the ledgers, so their calls may come after it. The notice about
    // gone chapters follows the last chapter.
    await vi.waitFor(() => expect(rewritten).toEqual(["001", "gone"]));
    expect(notePlanChosen).toHaveBeenCalledExactlyOnceWith(project);
  });

  it("answer a question with a harmless reply when it has no answer", async () => {
    // The project was never initialized here, so this question fails inside and the page sees only
    // the fallback.
    expect(await platform.page.request("git:log", project)).toEqual([]);
    expect(await platform.page.request("git:current-branch", project)).toBe("HEAD");
    expect(await platform.page.request("git:file-at-commit", project, "0".repeat(40), "a.md")).toBeNull();
    // Home is refused by the path check, before any version operation runs.
    expect(await platform.page.request("git:status-count", home)).toBe(0);
    expect(entries.map(({ msg }) => msg)).toEqual([
      "git:log failed",
      "git:current-branch failed",
      "git:file-at-commit failed",
      "git:status-count failed",
    ]);
    expect(entries[2]).toMatchObject({ dir: project, oid: "0".repeat(40), filepath: "a.md" });
    expect(entries[3]).toMatchObject({ err: { message: `Path outside allowed scope: ${home}` } });
  });

  it("reject a change that fails, and tell every page of one that worked", async () => {
    // There is no repository yet. A change has no fallback, so the page gets the error itself and
    // the log keeps it as well.
    await expect(platform.page.request("git:create-node", project, "一")).rejects.toThrow("git root");
    expect(entries).toMatchObject([{ msg: "git:create-node failed", dir: project }]);
    await platform.page.request("git:init", project);
    write("a.md", "一");
    await platform.page.request("git:create-node", project, "一");
    // One event for two requests: initializing an empty folder made no version and so announces
    // nothing.
    expect(platform.page.heard).toEqual([{ channel: "tool:event", payload: { type: "git:changed" } }]);

    // Both replace the project document, which pages hold too.
    const announced = { channel: "tool:event", payload: { type: "outline:changed", projectPath: project } };
    const [version] = (await platform.page.request("git:log", project)) as [{ oid: string }];
    await platform.page.request("git:create-branch", project, "另一条路", version.oid);
    for (const change of [
      () => platform.page.request("git:checkout-branch", project, "另一条路"),
      () => platform.page.request("git:restore-version", project, version.oid, "恢复"),
    ]) {
      // Forgets what earlier requests sent, so that the announcement found below belongs to this
      // change. Neither change alters a file here, and the pages are told all the same.
      platform.page.heard.length = 0;
      await change();
      expect(platform.page.heard).toContainEqual(announced);
    }
  });
});
