import { homedir } from "node:os";
import { join } from "node:path";
import type { AppFacts } from "../platform";
import { documentsFolder } from "./documents-folder";

export type GivenFacts = Pick<AppFacts, "name" | "version" | "packaged" | "resourcesDir">;

export function readAppFacts(given: GivenFacts): AppFacts {
  return {
    ...given,
    userDataDir: userDataDir(given.name),
    documentsDir: documentsFolder(settingsDir()),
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
