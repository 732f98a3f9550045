/*
 * Drives real dialogs on a private X screen with simulated keys: the folder and save dialogs, the
 * error box with its fallback to stderr, and the browser's own file chooser. A picker's promise
 * settles only when its dialog closes, so the key presses run beside it. They find the window by
 * its whole title, which therefore has to match the one the dialog shows.
 */
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  missingPrograms,
  startForTest,
  usePrivateHome,
  usePrivateScreen,
} from "../../../../tests/support/private-desktop";
import { findBrowser } from "../browser/find-browser";
import { launchBrowser } from "../browser/launch-browser";
import { createDialogs } from "./dialogs";

const missing = missingPrograms("Xvfb", "xdotool", "zenity");

/** A dialog can be on the screen before it listens, so the keys are pressed again until it has gone. */
const PRESS_UNTIL_GONE = `
  xdotool search --sync --onlyvisible --name "^$0$"
  while xdotool search --onlyvisible --name "^$0$"; do
    xdotool search --onlyvisible --name "^$0$" windowfocus sleep 0.5 key "$@"
    sleep 0.5
  done`;

/** Presses keys in the window of this title as soon as it is on the screen. */
async function press(title: string, ...keys: string[]) {
  // After sh -c, the title lands in $0 and the keys in $@, so neither becomes part of the script
  // text.
  await once(startForTest("env", ["LC_ALL=C.UTF-8", "sh", "-c", PRESS_UNTIL_GONE, title, ...keys]), "exit");
}

test.skipIf(missing)(`folders and save targets are picked in a dialog of the system${missing}`, async () => {
  const home = await usePrivateHome();
  await usePrivateScreen();
  const folder = join(home, "长夜 & 灯");
  await mkdir(folder);
  vi.stubEnv("LANG", ""); // as after a bare login
  const dialogs = createDialogs(() => undefined);

  const [picked] = await Promise.all([
    dialogs.pickFolder({ title: "选择作品文件夹", startIn: folder }),
    press("选择作品文件夹", "Return"),
  ]);
  expect(picked).toBe(folder);

  const target = join(folder, "全书.docx");
  const [saved] = await Promise.all([
    dialogs.pickSaveTarget({ title: "导出书稿", suggested: target }),
    press("导出书稿", "Return"),
  ]);
  expect(saved).toBe(target);

  // Escape makes zenity end with 64 through ZENITY_ESC, and pickPath turns that code into
  // undefined.
  const [cancelled] = await Promise.all([
    dialogs.pickFolder({ title: "选择作品文件夹" }),
    press("选择作品文件夹", "Escape"),
  ]);
  expect(cancelled).toBeUndefined();

  // zenity is found but cannot reach a screen. It ends with a code other than 64, so the call
  // fails instead of passing for a cancelled dialog.
  vi.stubEnv("DISPLAY", ":nowhere");
  await expect(dialogs.pickFolder({ title: "选择作品文件夹" })).rejects.toThrow("zenity");
});

test.skipIf(missing)(`an error box stays until it is read, and falls back to the terminal${missing}`, async () => {
  await usePrivateHome();
  await usePrivateScreen();
  const written: string[] = [];
  // push returns the new length, so the replacement answers true, as a successful write does.
  const terminal = vi.spyOn(process.stderr, "write").mockImplementation((text) => written.push(String(text)) > 0);
  onTestFinished(() => terminal.mockRestore());
  const dialogs = createDialogs(() => undefined);

  // Not awaited: errorBox blocks this thread until the box is closed, so the keys have to come
  // from a process that is already running.
  press("Tessary 启动失败", "Return");
  dialogs.errorBox("Tessary 启动失败", "code: <b>SQLITE_CANTOPEN</b>");
  expect(written).toEqual([]);

  vi.stubEnv("DISPLAY", ":nowhere");
  dialogs.errorBox("Tessary 启动失败", "code: SQLITE_CANTOPEN");
  expect(written).toEqual(["Tessary 启动失败\ncode: SQLITE_CANTOPEN\n"]);
});

test.skipIf(missing)(`files are picked in the browser's own chooser${missing}`, async () => {
  const home = await usePrivateHome();
  await usePrivateScreen();
  vi.stubEnv("LC_ALL", "C.UTF-8"); // the chooser's title is in the system's language
  const folder = join(home, "图 & 片");
  await mkdir(folder);
  for (const name of ["封面#1.png", "封面#2.png", "说明.txt"]) await writeFile(join(folder, name), "");
  const profileDir = join(home, "browser");
  await mkdir(join(profileDir, "Default"), { recursive: true });
  // The chooser opens in the folder that the profile remembers as the last one used, so this has
  // to be written before the browser starts.
  await writeFile(
    join(profileDir, "Default", "Preferences"),
    JSON.stringify({ selectfile: { last_directory: folder } }),
  );
  const { connection, exited } = launchBrowser({
    program: findBrowser(),
    profileDir,
    flags: ["--app=data:text/html,<title>Window</title>"],
  });
  // Waiting for the exit as well keeps the browser from outliving the test.
  onTestFinished(async () => {
    await connection.send("Browser.close");
    await exited;
  });
  const { targetInfos } = await connection.send("Target.getTargets");
  const page = await connection.attach(targetInfos.find(({ type }) => type === "page")!.targetId);
  // The page can be listed as a target before its document has loaded, so the title is asked for
  // until it is there.
  await vi.waitFor(async () => {
    const title = await page.send("Runtime.evaluate", { expression: "document.title" });
    expect(title.result.value).toBe("Window");
  }, 10_000);
  const dialogs = createDialogs(() => page);

  // The filter for png hides 说明.txt, so ctrl+a selects the two pictures alone, and alt+o presses
  // the Open button.
  const [picked] = await Promise.all([
    dialogs.pickFiles({ extensions: ["png"], several: true }),
    press("Open Files", "ctrl+a", "alt+o"),
  ]);
  expect(picked.sort()).toEqual([join(folder, "封面#1.png"), join(folder, "封面#2.png")]);

  // Without several, the chooser's title is in the singular. Cancelling gives an empty list here,
  // where the folder dialog gives undefined.
  const [cancelled] = await Promise.all([dialogs.pickFiles({}), press("Open File", "Escape")]);
  expect(cancelled).toEqual([]);
});
