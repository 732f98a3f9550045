import { readdir, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { OWN_FOLDERS } from "../files/hidden-folder";
import { normalizeProjectKey } from "../files/project-key";
import { getUserBrimelDir } from "../files/user-folder";

/** Some of these grow without end: never look inside. */
const ownFolders: ReadonlySet<string> = new Set(OWN_FOLDERS);

export interface NamedFolder {
  name: string;
  path: string;
}

export function getUserSkillsDir(): string {
  return join(getUserBrimelDir(), "skills");
}

/** The author's own packages, then those of the project. */
export async function listPackageFolders(projectPath?: string): Promise<NamedFolder[]> {
  const ofUser = await listFolders(getUserSkillsDir());
  const ofProject = projectPath ? await listFolders(join(projectPath, ".brimel")) : [];
  return [...ofUser, ...ofProject.filter(({ name }) => !ownFolders.has(name))];
}

/** The folder that holds a package's skills, each in a folder of its own. */
export async function resolveSkillRoot(packageFolder: string): Promise<string> {
  const inner = join(packageFolder, "skills");
  const found = await stat(inner).catch(() => undefined);
  return found?.isDirectory() ? inner : packageFolder;
}

export function inferPackageName(root: string): string {
  const name = basename(root);
  return name.toLowerCase() === "skills" ? basename(dirname(root)) : name;
}

export interface SkillRoot {
  path: string;
  /** Under this name the author switches the package on and off. */
  packageName: string;
}

/** The first of those that lead to the same folder. */
export function uniqueRoots(roots: readonly SkillRoot[]): SkillRoot[] {
  const unique = new Map<string, SkillRoot>();
  for (const root of roots) {
    const key = normalizeProjectKey(root.path);
    if (!unique.has(key)) unique.set(key, { ...root, path: resolve(root.path) });
  }
  return [...unique.values()];
}

/** None when the folder is missing or cannot be listed. */
export async function listFolders(folder: string): Promise<NamedFolder[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => ({ name, path: join(folder, name) }));
}
