import { join } from "node:path";
import type { SkillCatalog, SkillDefinition } from "../contracts/skill";
import { isInside } from "../files/inside-folder";
import { loadSkillFromDir } from "./load-skill";
import { inferPackageName, listFolders, listPackageFolders, resolveSkillRoot, uniqueRoots } from "./package-folders";
import { loadSkillsConfig, packageSwitches } from "./package-switches";

const byName = new Intl.Collator().compare;

/**
 * The skills that the agents of a project may use, as the folders are now. The first skill of a name wins: the
 * project's own ones, then those of the extra roots, the author's packages and the project's packages.
 */
export async function buildSkillCatalog(
  projectPath: string,
  extraRoots: readonly string[] = [],
): Promise<SkillCatalog> {
  const config = loadSkillsConfig();
  const found = new Map<string, SkillDefinition>();
  for (const { path, packageName } of await skillRoots(projectPath, extraRoots)) {
    const { enabled, disabledSkills } = packageSwitches(config, packageName);
    if (!enabled) continue;
    const folders = (await listFolders(path)).filter(({ name }) => !disabledSkills.includes(name));
    const source = isInside(projectPath, path) ? "project" : "external";
    for (const skill of await Promise.all(folders.map((folder) => loadSkillFromDir(folder.path, source)))) {
      if (!skill || skill.visibility === "hidden" || disabledSkills.includes(skill.name)) continue;
      if (!found.has(skill.name)) found.set(skill.name, skill);
    }
  }
  const skills = [...found.values()].sort((one, other) => byName(one.name, other.name));
  return { skills, byName: found };
}

async function skillRoots(projectPath: string, extraRoots: readonly string[]) {
  const packages = await listPackageFolders(projectPath);
  const packageRoots = packages.map(async ({ name, path }) => ({
    path: await resolveSkillRoot(path),
    packageName: name,
  }));
  return uniqueRoots([
    { path: join(projectPath, ".brimel", "skills"), packageName: "skills" },
    ...extraRoots.map((path) => ({ path, packageName: inferPackageName(path) })),
    ...(await Promise.all(packageRoots)),
  ]);
}
