import type { PermissionMode } from "./permissions";

/** A local instruction pack that extends the agents. */
export interface SkillDefinition {
  /** From a "SKILL.md" or a "skill.json". */
  format: "directory" | "manifest";
  name: string;
  description?: string;
  /** The skill's folder. */
  location: string;
  entryPath: string;
  /** The instructions. */
  prompt: string;
  workflowMode: string;
  assets: SkillAssets;
  priority?: "required" | "optional";
  /** While the skill is active only these tools remain, an empty list leaving none. */
  allowedTools?: string[];
  visibility?: "visible" | "hidden";
  /** Narrows the session's mode while the skill is active; it never widens it. */
  permission?: PermissionMode;
  source: "project" | "external";
  rawSource?: string;
  compiledPlan?: SkillPlan;
  workflow?: { steps: SkillWorkflowStep[] };
}

/** Absolute paths. */
export interface SkillAssets {
  references: string[];
  scripts: string[];
  assets: string[];
}

export interface SkillCatalog {
  /** Sorted by name. */
  skills: SkillDefinition[];
  byName: Map<string, SkillDefinition>;
}

export interface SkillPlan {
  entryNodeId: string;
  nodes: SkillPlanNode[];
}

export type SkillPlanNode = { id: string } & (
  | { type: "instruction"; content: string }
  | { type: "load_reference"; path: string; mode: string }
  | { type: "delegate_skill"; skillName: string; input?: string }
  | { type: "ask_user"; question: string; choices?: string[] }
  | { type: "spawn_agent"; agentType: string; prompt: string }
  | { type: "checkpoint"; label?: string }
  | { type: "finish" }
);

export type SkillWorkflowStep = { id: string } & (
  | { type: "prompt"; content: string }
  | { type: "tool"; toolName: string; input: unknown }
  | { type: "checkpoint"; label: string }
  | { type: "confirm"; toolName: string; input: unknown }
  | { type: "skill"; skill: string }
);

/** A skill as the page lists it. */
export interface SkillListEntry
  extends Pick<SkillDefinition, "name" | "description" | "location" | "format" | "source"> {
  capabilities: string[];
}

/** A package of skills with the author's switches. */
export interface SkillPackageEntry {
  name: string;
  path: string;
  enabled: boolean;
  skills: { name: string; description?: string; enabled: boolean }[];
}
