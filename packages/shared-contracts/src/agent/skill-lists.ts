/** What tells a skill from the others. */
export interface SkillIdentity {
  name: string;
  description?: string;
  /** The skill's folder. */
  location: string;
  /** From a "SKILL.md" or a "skill.json". */
  format: "directory" | "manifest";
  source: "project" | "external";
}

/** A skill as the page lists it. */
export interface SkillListEntry extends SkillIdentity {
  capabilities: string[];
}

/** A package of skills with the author's switches. */
export interface SkillPackageEntry {
  name: string;
  path: string;
  enabled: boolean;
  skills: { name: string; description?: string; enabled: boolean }[];
}
