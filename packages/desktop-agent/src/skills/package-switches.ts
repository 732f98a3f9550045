import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { atomicWriteFileSync } from "../files/atomic-write";
import { decodeFileToUtf8 } from "../files/decode-text";
import { getUserBrimelDir } from "../files/user-folder";

const packageSwitchesSchema = z.looseObject({
  /** Only false switches the package off. */
  enabled: z.boolean().optional().catch(undefined),
  disabledSkills: z.array(z.string()).optional().catch(undefined),
});

/** What the author switched off, by package name: one entry counts for every package of that name. */
const skillsConfigSchema = z.looseObject({ packages: z.record(z.string(), packageSwitchesSchema.catch({})) });
export type SkillsConfig = z.infer<typeof skillsConfigSchema>;

export function getSkillsConfigPath(): string {
  return join(getUserBrimelDir(), "skills.json");
}

/** A file that is missing or damaged switches nothing off. */
export function loadSkillsConfig(): SkillsConfig {
  try {
    return skillsConfigSchema.parse(JSON.parse(decodeFileToUtf8(readFileSync(getSkillsConfigPath()))));
  } catch {
    return { packages: {} };
  }
}

export function saveSkillsConfig(config: SkillsConfig): void {
  mkdirSync(getUserBrimelDir(), { recursive: true });
  atomicWriteFileSync(getSkillsConfigPath(), JSON.stringify(config, null, 2));
}

export function packageSwitches({ packages }: SkillsConfig, packageName: string) {
  const { enabled = true, disabledSkills = [] } = packages[packageName] ?? {};
  return { enabled, disabledSkills };
}

export function setPackageEnabled(packageName: string, enabled: boolean): void {
  changeSwitches(packageName, (switches) => ({ ...switches, enabled }));
}

export function setSkillEnabled(packageName: string, skillName: string, enabled: boolean): void {
  changeSwitches(packageName, (switches = { enabled: true }) => {
    const others = (switches.disabledSkills ?? []).filter((name) => name !== skillName);
    return { ...switches, disabledSkills: enabled ? others : [...others, skillName] };
  });
}

type PackageSwitches = z.infer<typeof packageSwitchesSchema>;

/** Reads and writes in one go, so that two changes that arrive together both stay. */
function changeSwitches(packageName: string, change: (switches?: PackageSwitches) => PackageSwitches): void {
  const config = loadSkillsConfig();
  const packages = { ...config.packages, [packageName]: change(config.packages[packageName]) };
  saveSkillsConfig({ ...config, packages });
}
