import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { AppFacts } from "../platform";

export type GivenFacts = Pick<AppFacts, "name" | "version" | "packaged" | "resourcesDir">;

export function readAppFacts(given: GivenFacts): AppFacts {
  return {
    ...given,
    userDataDir: userDataDir(given.name),
    documentsDir: documentsDir(),
    // Asked of the plural rules, since the dates load their own data first and hold the start up for it.
    locale: new Intl.Locale(new Intl.PluralRules().resolvedOptions().locale).baseName,
  };
}

export const userDataDir = (name: string): string => join(settingsDir(), name);

function settingsDir(): string {
  if (process.platform === "win32") return process.env.APPDATA || join(homedir(), "AppData", "Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  return process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
}

/** Linux desktops name the folder in the author's language, such as 文档, and note the name in a file. */
function documentsDir(): string {
  const usual = join(homedir(), "Documents");
  if (process.platform !== "linux") return usual;
  try {
    const noted = readFileSync(join(settingsDir(), "user-dirs.dirs"), "utf8");
    const [, folder] = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(noted) ?? [];
    return folder?.replace(/^\$HOME/, () => homedir()).replace(/\/$/, "") || usual;
  } catch {
    return usual;
  }
}
