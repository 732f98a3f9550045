import { execFileSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import { homedir, tmpdir, userInfo } from "node:os";
import { join } from "node:path";

/** Where this author's documents lie, wherever they have moved them. */
export function documentsFolder(settingsDir: string): string {
  const usual = join(homedir(), "Documents");
  try {
    if (process.platform === "win32") return fromRegistry() ?? usual;
    if (process.platform === "linux") {
      return fromUserFolders(readFileSync(join(settingsDir, "user-dirs.dirs"), "utf8")) ?? usual;
    }
  } catch {
    // Nothing was noted.
  }
  return usual;
}

/** Linux desktops name the folder in the author's language, such as 文档, and note the name in a file. */
function fromUserFolders(noted: string): string | undefined {
  const [, folder] = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(noted) ?? [];
  return folder?.replace(/^\$HOME/, () => homedir()).replace(/\/$/, "");
}

const USER_FOLDERS = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";

function fromRegistry(): string | undefined {
  // Whoever works in another home than the system's, such as a test, must not write into the author's own documents.
  if (homedir() !== userInfo().homedir) return undefined;
  const exported = join(tmpdir(), `tessary-folders-${process.pid}.reg`);
  try {
    // The file is Unicode. What the program prints is not, and would lose the author's letters.
    execFileSync("reg", ["export", USER_FOLDERS, exported, "/y"], { stdio: "ignore", windowsHide: true });
    return documentsInExport(readFileSync(exported, "utf16le"), process.env);
  } finally {
    rmSync(exported, { force: true });
  }
}

/** The value is a text, or the bytes of one in which names such as %USERPROFILE% stand for folders. */
export function documentsInExport(exported: string, environment: NodeJS.ProcessEnv): string | undefined {
  const [, text, bytes] = /^"Personal"=(?:"(.+)"|hex\(2\):([\da-f,\\\s]+))/m.exec(exported) ?? [];
  const folder = bytes
    ? Buffer.from(bytes.replace(/[^\da-f]/g, ""), "hex")
        .toString("utf16le")
        .replace(/\0.*$/s, "")
    : text?.replace(/\\(.)/g, "$1");
  return folder?.replace(/%([^%]+)%/g, (token, name: string) => environment[name] ?? token) || undefined;
}
