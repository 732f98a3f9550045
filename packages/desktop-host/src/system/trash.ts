import { execFile } from "node:child_process";
import { mkdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, relative } from "node:path";
import { promisify } from "node:util";

const run = promisify(execFile);

/** Moves a file or folder to the system's trash, from where its owner can put it back. Throws when it stays. */
export async function moveToTrash(path: string): Promise<void> {
  if (process.platform === "darwin") {
    const lines = [
      "on run given",
      'tell application "Finder" to delete (POSIX file (item 1 of given) as alias)',
      "end run",
    ];
    await run("osascript", [...lines.flatMap((line) => ["-e", line]), path]);
  } else if (process.platform === "win32") {
    const env = { ...process.env, TRASHED_PATH: path };
    await run("powershell.exe", ["-NoProfile", "-Command", RECYCLE.join("; ")], { env });
  } else {
    await moveToDesktopTrash(path);
  }
}

const RECYCLE = [
  "$ErrorActionPreference = 'Stop'",
  "Add-Type -AssemblyName Microsoft.VisualBasic",
  "$target = $env:TRASHED_PATH",
  "$kind = if (Test-Path -LiteralPath $target -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }",
  "[Microsoft.VisualBasic.FileIO.FileSystem]::$kind($target, 'OnlyErrorDialogs', 'SendToRecycleBin')",
];

/** The layout that all Linux desktops share: `files` holds what was trashed, `info` where each of it came from. */
async function moveToDesktopTrash(path: string): Promise<void> {
  const { trash, origin } = await trashFor(path);
  for (const folder of ["files", "info"]) await mkdir(join(trash, folder), { recursive: true, mode: 0o700 });
  const { name, info } = await reserveName(trash, basename(path), origin);
  try {
    await rename(path, join(trash, "files", name));
  } catch (error) {
    await rm(info);
    throw error;
  }
}

/** The home trash, or that of the disk on which the path lies: a trash never takes anything across disks. */
async function trashFor(path: string): Promise<{ trash: string; origin: string }> {
  const dataHome = process.env.XDG_DATA_HOME || join(homedir(), ".local", "share");
  await mkdir(dataHome, { recursive: true });
  const { dev } = await stat(path);
  if ((await stat(dataHome)).dev === dev) return { trash: join(dataHome, "Trash"), origin: path };

  let top = dirname(path);
  while (dirname(top) !== top && (await stat(dirname(top))).dev === dev) top = dirname(top);
  return { trash: join(top, `.Trash-${process.getuid?.()}`), origin: relative(top, path) };
}

/** The note of its origin is made first, and holds the name. */
async function reserveName(trash: string, wanted: string, origin: string): Promise<{ name: string; info: string }> {
  const now = new Date();
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const note = `[Trash Info]\nPath=${origin.split("/").map(encodeURIComponent).join("/")}\nDeletionDate=${localTime}\n`;
  for (let count = 1; ; count++) {
    const name = count === 1 ? wanted : `${wanted}.${count}`;
    const info = join(trash, "info", `${name}.trashinfo`);
    try {
      await writeFile(info, note, { flag: "wx" });
      return { name, info };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}
