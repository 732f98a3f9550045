/*
 * Finds a Chromium-based browser by listing candidate paths in order of preference and taking the
 * first that may be executed. The environment variable is consulted first, then the places usual
 * for the platform. Nothing is started or cached, so each call looks at the disk again.
 */
import { accessSync, constants } from "node:fs";
import { homedir } from "node:os";
import { delimiter, isAbsolute, join } from "node:path";

/** Names the browser to use where none of the usual places holds one. */
export const BROWSER_VARIABLE = "BRIMEL_BROWSER";

/** The program file of the first Chromium, Chrome or Edge on this machine. Throws with the text that tells what to install. */
export function findBrowser(environment = process.env, platform = process.platform): string {
  const wanted = environment[BROWSER_VARIABLE];
  // A browser named here outranks the usual places. If it cannot be run the search ends with an
  // error, so another browser is not silently used instead.
  if (wanted) {
    // An absolute path is taken as it is; anything else is looked up in the PATH folders.
    const found = isAbsolute(wanted) ? [wanted] : onPath([wanted], environment);
    const browser = found.find(isProgram);
    if (browser) return browser;
    throw new Error(`${BROWSER_VARIABLE} 指定的浏览器不存在或无法运行：${wanted}`);
  }
  const browser = usualPlaces(environment, platform).find(isProgram);
  if (browser) return browser;
  throw new Error(
    `没有找到可用的浏览器。${installHint(platform)}也可以用环境变量 ${BROWSER_VARIABLE} 指定浏览器程序的完整路径。`,
  );
}

function usualPlaces(environment: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === "win32") {
    const { ProgramFiles, "ProgramFiles(x86)": ProgramFilesX86, LOCALAPPDATA } = environment;
    // A folder whose variable is unset is skipped, since join would throw on undefined.
    const below = (folders: (string | undefined)[], file: string) =>
      folders.flatMap((folder) => (folder ? [join(folder, file)] : []));
    return [
      ...below([ProgramFiles, ProgramFilesX86, LOCALAPPDATA], "Google\\Chrome\\Application\\chrome.exe"),
      ...below([ProgramFilesX86, ProgramFiles], "Microsoft\\Edge\\Application\\msedge.exe"),
    ];
  }
  if (platform === "darwin") {
    // The browser outranks the folder: Chrome in the home folder comes before Edge in the shared
    // one.
    return ["Google Chrome", "Microsoft Edge", "Chromium"].flatMap((name) =>
      ["/Applications", join(homedir(), "Applications")].map((folder) =>
        join(folder, `${name}.app`, "Contents", "MacOS", name),
      ),
    );
  }
  return onPath(
    [
      "google-chrome-stable",
      "google-chrome",
      "chromium",
      "chromium-browser",
      "microsoft-edge-stable",
      "microsoft-edge",
    ],
    environment,
  );
}

function onPath(names: string[], environment: NodeJS.ProcessEnv): string[] {
  // Empty PATH entries are dropped, because joined with a name they would give a path relative to
  // the working directory.
  const folders = (environment.PATH ?? "").split(delimiter).filter(Boolean);
  // Names outrank folders: x and y with /a and /b give /a/x, /b/x, /a/y, /b/y.
  return names.flatMap((name) => folders.map((folder) => join(folder, name)));
}

function isProgram(path: string): boolean {
  try {
    // On Windows, Node checks only that the path exists, as there is no execute bit.
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function installHint(platform: NodeJS.Platform): string {
  if (platform === "win32") return "请安装 Microsoft Edge 或 Google Chrome。";
  if (platform === "darwin") return "请安装 Google Chrome、Microsoft Edge 或 Chromium。";
  return "请安装 Chromium（Debian 和 Ubuntu：sudo apt install chromium）、Google Chrome 或 Microsoft Edge。";
}
