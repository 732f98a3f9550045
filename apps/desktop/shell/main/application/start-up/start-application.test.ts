/*
 * Runs the start and the shutdown against an in-memory platform, with a real temporary folder as
 * the author's home. Most tests prepare a platform and settings, start the application, then play
 * window events and look at the exit code, the log, the error boxes or what the page heard. Those
 * that need a service in their hands build the application directly with createApplication,
 * passing isOnlyInstance themselves. Fake timers stand in wherever a delay is the thing under
 * test.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createMemoryPlatform, type MemoryPlatformOptions } from "@tessary/desktop-host";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { installCommandLineAgent } from "../../../../../../tests/support/command-line-agent/install-agent";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createApplication } from "./application";
import { initProjectRegistryOrExit } from "./project-registry-opening";
import { shutDown } from "./shut-down";
import { startApplication } from "./start-application";

// Every start listens for uncaught errors, and a process has one end.
process.setMaxListeners(30);

/**
 * A new folder for each test, used as home, user data folder and documents folder at once, so no
 * state passes from one test to the next.
 */
let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "start-"));
  vi.stubEnv("BRIMEL_LOG_DIR", join(home, "logs"));
});
// Spies on the process's output streams and fake clocks outlive a test unless they are undone
// here.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

/**
 * smokeMode is taken out because it belongs to the settings; the rest goes to the platform. The
 * options are spread last, so a test that passed its own facts would replace both folders, not add
 * to them.
 */
function prepare({ smokeMode = false, ...options }: Partial<MemoryPlatformOptions> & { smokeMode?: boolean } = {}) {
  const platform = createMemoryPlatform({ facts: { userDataDir: home, documentsDir: home }, ...options });
  const { log, entries } = createRecordedLog();
  const settings = {
    platform,
    log,
    // Gives back the same recorded log, so lines written before and after the log is opened land
    // in one list.
    openLog: async () => log,
    home,
    smokeMode,
    textThreadProgram: "",
    updateRepository: "",
    pages: { kind: "bundle", dir: home, policy: "" } as const,
    bridge: "",
  };
  // messages is a function because the entries grow during a test; it reads them at the time of
  // the call.
  return { platform, settings, messages: () => entries.map(({ msg }) => msg) };
}

it("opens the window with every channel answered or refused by name", async () => {
  const { platform, settings, messages } = prepare();
  await startApplication(settings);

  // Fixes the order of the first three lines: the start is announced, then the database extension
  // loads, then the registry counts as open.
  expect(messages().slice(0, 3)).toEqual([
    "desktop main starting",
    "sqlite-vec extension loaded",
    "project registry initialized",
  ]);
  expect(messages()).toContainEqual(expect.stringMatching("^agent prompts base dir "));
  expect(await platform.page.request("app:get-version")).toBe("0.0.0");
  await expect(platform.page.request("deconstruction:nobody")).rejects.toThrow('"deconstruction:nobody"');
  expect(platform.resolveFile(`brimel-file://${home}/Tessary/a.png`)).toBe(join(home, "Tessary", "a.png"));
});

it("looks after the command-line agent of an author who has one", async () => {
  const { executable, behave } = installCommandLineAgent(join(home, "agy"));
  behave({ login: { stderr: "login required", exitCode: 1 } });
  const keysDir = join(home, ".brimel", "model", "keys");
  mkdirSync(keysDir, { recursive: true });
  const key = `id: key_001\nname: 命令行\nprotocol: antigravity-cli\ncliExecutable: ${executable}\n`;
  writeFileSync(join(keysDir, "key_001.yaml"), `${key}models.0.id: writer-large\nmodels.0.capability: text\n`);
  const { platform, settings } = prepare();
  const textThreadProgram = join(home, "thread.mjs");
  writeFileSync(textThreadProgram, "");
  await startApplication({ ...settings, textThreadProgram });
  platform.windowReports("loaded");

  const payload = { type: "cli:auth-dead", keys: [{ keyId: "key_001", keyName: "命令行" }] };
  // A child process has to run and end first, so the event is awaited for up to ten seconds of
  // real time.
  await vi.waitFor(() => expect(platform.page.heard).toContainEqual({ channel: "tool:event", payload }), 10_000);
  expect(await platform.page.request("model:cli-probe-status")).toMatchObject({ key_001: { status: "auth-dead" } });
  const status = await platform.page.request("agy-text-agent:status");
  expect(status).toMatchObject({ enabled: true, cliKeyPresent: true, fileState: "current" });
});

describe("closing", () => {
  it("waits for the page, then quits and closes the database", async () => {
    const { platform, settings } = prepare();
    await startApplication(settings);

    platform.windowReports("closeAsked");
    // Asking twice must tell the page twice and still not quit; the exit code stays undefined
    // until the page confirms.
    platform.windowReports("closeAsked");
    expect(platform.page.heard.map(({ channel }) => channel)).toEqual(["app:before-close", "app:before-close"]);
    expect(platform.exitCode()).toBeUndefined();
    platform.page.send("app:close-confirmed");
    await vi.waitFor(() => expect(platform.exitCode()).toBe(0));
  });

  it("holds the process with no watch that the start comes to only afterwards", () => {
    const { settings } = prepare();
    const application = createApplication({ ...settings, isOnlyInstance: true });
    // The order is turned round on purpose: the shutdown comes first and the watcher is started
    // after it. The missing materials folder shows that the late start did nothing on disk.
    shutDown(application, { hold: () => undefined });
    application.materials.watchers.startGlobalMaterialWatcher();
    expect(existsSync(join(home, ".brimel", "materials"))).toBe(false);
  });

  it("leaves no work on a project's index for the time after", async () => {
    const { settings } = prepare();
    const application = createApplication({ ...settings, isOnlyInstance: true });
    const project = join(application.allowedPaths.getProjectsRoot(), "长夜");
    mkdirSync(project, { recursive: true });
    // Set before the project is watched, so that timers made by the watching are fake ones and can
    // be fired after the shutdown. A callback that threw then would make the expectation fail.
    vi.useFakeTimers();
    application.openProject.watchProject(project);
    shutDown(application, { hold: () => undefined });
    expect(() => vi.runOnlyPendingTimers()).not.toThrow();
  });

  it("gives child processes their time when a step asks for it", () => {
    vi.useFakeTimers();
    const { platform, settings, messages } = prepare();
    const application = createApplication({ ...settings, isOnlyInstance: true });
    // Opens the database so that isSqliteVecAvailable answers true. Its change to false is how the
    // test sees the closing.
    application.database.getDb();
    const hold = vi.fn();
    const disposal = { name: "agent", warning: "dispose failed" };

    // These two steps replace the default list. The second one throws, which must neither cancel
    // the grace asked for by the first nor keep the database from closing.
    shutDown(application, { hold }, [
      { ...disposal, run: ({ askForGrace }) => askForGrace() },
      { ...disposal, run: () => JSON.parse("{") },
    ]);
    expect(hold).toHaveBeenCalledOnce();
    // One millisecond short of the 6000 ms of grace the database is still open; the next
    // millisecond closes it and exits with 0.
    vi.advanceTimersByTime(5999);
    expect(application.database.isSqliteVecAvailable()).toBe(true);
    vi.advanceTimersByTime(1);
    expect(application.database.isSqliteVecAvailable()).toBe(false);
    expect(platform.exitCode()).toBe(0);
    expect(messages()).toContain("dispose failed");
  });
});

describe("a registry that cannot be opened", () => {
  // A plain file takes the place of the folder the database needs, so nothing can be created
  // beneath it.
  beforeEach(() => writeFileSync(join(home, ".brimel"), "in the way"));

  it("ends the start with a box that says why", async () => {
    const { platform, settings } = prepare();
    await startApplication(settings);

    expect(platform.exitCode()).toBe(1);
    expect(platform.windows.current()).toBeUndefined();
    // The fallback object lets a missing box fail at the comparison of the title, not at the
    // destructuring.
    const [{ title, text } = { title: "", text: "" }] = platform.author.errorBoxes;
    expect(title).toBe("Tessary 启动失败");
    // The s flag lets the dot run across line breaks, since the message and its stack trace fill
    // several lines before the error code.
    expect(text).toMatch(/^Tessary 打不开自己的数据库，这次没有启动。\n\n.+\n错误代码：E\w+\n/s);
    expect(text).toContain(`日志目录：${join(home, "logs")}`);
  });

  it("is written to the error stream when nobody watches", async () => {
    // The mock also swallows the text, so it does not appear in the output of the test run.
    const write = vi.spyOn(process.stderr, "write").mockReturnValue(true);
    const { platform, settings } = prepare({ smokeMode: true });
    await startApplication(settings);

    expect(write).toHaveBeenCalledWith(expect.stringContaining("Tessary 启动失败\nTessary 打不开自己的数据库"));
    expect(platform.author.errorBoxes).toEqual([]);
    expect(platform.exitCode()).toBe(1);
  });
});

it("sets a damaged database aside and starts with a new one", async () => {
  const file = join(home, ".brimel", "data", "projects.db");
  mkdirSync(dirname(file), { recursive: true });
  // 14,000 characters without the header of an SQLite file, so the file exists but cannot be read
  // as a database.
  writeFileSync(file, "not a database".repeat(1000));
  const { platform, settings } = prepare();
  await startApplication(settings);
  expect(platform.windows.current()).toBeDefined();
  const aside = readdirSync(dirname(file)).find((name) => name.startsWith("projects.db.corrupt-")) ?? "";
  expect(readFileSync(join(dirname(file), aside), "utf8")).toMatch(/^not a database/);
});

it("tells that the disk is full, whatever the database calls it", () => {
  const { platform, settings } = prepare();
  const application = createApplication({ ...settings, isOnlyInstance: true });
  const getDb = () => {
    // The pattern in initProjectRegistryOrExit has no end anchor, so SQLITE_IOERR_SHMSIZE matches
    // through its beginning, SQLITE_IOERR_SHM. The message plays no part in the choice.
    throw Object.assign(new Error("disk I/O error"), { code: "SQLITE_IOERR_SHMSIZE" });
  };
  const database = { ...application.database, getDb };
  expect(initProjectRegistryOrExit({ ...application, database })).toBe("stop");
  expect(platform.author.errorBoxes).toMatchObject([{ text: expect.stringContaining("请腾出一些空间") }]);
});

it("says what is wrong when there can be no window", async () => {
  const { platform, settings } = prepare();
  // The text of this rejection must reach the author unchanged, as the first line of the box.
  vi.spyOn(platform.windows, "open").mockRejectedValue(new Error("请安装 Chromium"));
  await startApplication(settings);

  expect(platform.author.errorBoxes).toMatchObject([{ text: expect.stringMatching(/^请安装 Chromium\n\n日志目录：/) }]);
  expect(platform.exitCode()).toBe(1);
});

it("leaves the work to a window that is already open", async () => {
  const { platform, settings, messages } = prepare({ alreadyRunning: true });
  await startApplication(settings);
  expect(platform.exitCode()).toBe(0);
  expect(messages()).toEqual([]);
});

it("reports an unattended run at the first frame, also beside an open window", async () => {
  const write = vi.spyOn(process.stdout, "write").mockReturnValue(true);
  // The same alreadyRunning as in the test before, but an unattended run must not step aside for
  // the open window.
  const { platform, settings } = prepare({ smokeMode: true, alreadyRunning: true });
  await startApplication(settings);

  vi.useFakeTimers();
  platform.windowReports("firstFrame");
  // The mocked write does not call the callback it is given, so the exit seen below comes from the
  // passing of the 2000 ms.
  expect(write).toHaveBeenCalledWith("BRIMEL_SMOKE_READY\n", expect.any(Function));
  expect(platform.exitCode()).toBeUndefined();
  vi.advanceTimersByTime(2000);
  expect(platform.exitCode()).toBe(0);
});

it("looks for updates five seconds after the first load", async () => {
  vi.useFakeTimers();
  const { platform, settings } = prepare();
  const application = createApplication({ ...settings, isOnlyInstance: true });
  const check = vi.spyOn(application.updates, "checkForUpdateOnStartup").mockResolvedValue();
  await application.createWindow();

  platform.windowReports("loaded");
  // The second load must not plan a second check. By the end 64,999 ms have passed, and there has
  // still been just one.
  platform.windowReports("loaded");
  vi.advanceTimersByTime(4999);
  expect(check).not.toHaveBeenCalled();
  vi.advanceTimersByTime(60_000);
  expect(check).toHaveBeenCalledOnce();
});
