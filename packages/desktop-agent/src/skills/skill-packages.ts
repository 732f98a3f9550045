/*
 * Lists packages and their skill folders together with the author's switches. It reads
 * descriptions without loading the skills, so a hidden skill or an unusable folder is listed too.
 */
import { join } from "node:path";
import { isRecord, type SkillPackageEntry } from "@tessary/shared-contracts";
import { normalizeNewlines } from "../files/decode-text";
import { readRegularFile } from "../files/read-regular-file";
import { readJsonFile } from "./load-skill";
import { listFolders, listPackageFolders, resolveSkillRoot } from "./package-folders";
import { loadSkillsConfig, packageSwitches } from "./package-switches";
import { extractDescription } from "./skill-file";

/** Everything that is installed, switched on or not. */
export async function listSkillPackages(projectPath?: string): Promise<SkillPackageEntry[]> {
  const config = loadSkillsConfig();
  const packages = await listPackageFolders(projectPath);
  return Promise.all(
    packages.map(async ({ name, path }) => {
      const { enabled, disabledSkills } = packageSwitches(config, name);
      const folders = await listFolders(await resolveSkillRoot(path));
      // The folder's name serves as the skill's name and is what the switches are compared with; a
      // name in the header plays no part.
      const skills = folders.map(async (skill) => ({
        name: skill.name,
        description: await readSkillDescription(skill.path),
        enabled: !disabledSkills.includes(skill.name),
      }));
      return { name, path, enabled, skills: await Promise.all(skills) };
    }),
  );
}

/** Also of a "SKILL.md" whose header is damaged. */
async function readSkillDescription(skillDir: string): Promise<string | undefined> {
  // Loading prefers "SKILL.md", but here any valid JSON in the manifest decides, even when it has
  // no description.
  const manifest = await readJsonFile(join(skillDir, "skill.json"));
  if (manifest !== undefined) {
    return isRecord(manifest) && typeof manifest.description === "string" ? manifest.description : undefined;
  }
  // The whole text is searched, not a header split off from it, so missing dashes do not hide the
  // description.
  const text = await readRegularFile(join(skillDir, "SKILL.md")).then(String, () => "");
  return extractDescription(normalizeNewlines(text));
}
