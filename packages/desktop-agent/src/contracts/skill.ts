import type { PermissionMode, SkillIdentity } from "@tessary/shared-contracts";

/** A local instruction pack that extends the agents. */
export interface SkillDefinition extends SkillIdentity {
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
