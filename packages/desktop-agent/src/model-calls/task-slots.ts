import {
  type GenerateFallbackEntry,
  type ModelRef,
  resolveModelInfo,
  type SlotAssignment,
  type SlotFallbackEntry,
  type TaskModelSlot,
  type ThinkingControl,
  type ThinkingKind,
} from "@tessary/shared-contracts";
import type { GenerateOptions } from "../contracts/model-call";
import type { TaskSlotResolver } from "../contracts/production-functions";

/** Where the author gave a kind of work no model of its own, it borrows that of another. */
export const TASK_SLOT_FALLBACK: Readonly<Partial<Record<TaskModelSlot, TaskModelSlot>>> = {
  "plan-review": "review-judge",
  "multi-review": "review-judge",
  "route-judge": "review-judge",
  "revision-guard": "review-judge",
};

/** The kind of work that each role with a prompt file does. Any other role runs on the gateway's automatic choice. */
export const YAML_AGENT_SLOT: Readonly<Record<string, TaskModelSlot>> = {
  "story-planner-agent": "dispatch",
  "episode-planner-agent": "dispatch",
  "director-agent": "dispatch",
  "researcher-agent": "dispatch",
  "revision-optimizer-agent": "dispatch",
  "ripple-diagnosis-agent": "dispatch",
  "adjudicator-agent": "route-judge",
  "arc-audit-agent": "review-judge",
  "world-amender-agent": "review-judge",
  "style-analyzer-agent": "review-judge",
  "multi-review-agent": "multi-review",
  "route-agent": "route-judge",
  "revision-guard-agent": "revision-guard",
  "brief-reviewer-agent": "plan-review",
};

let resolveSlot: TaskSlotResolver | undefined;
let automaticWindowTokens: () => number | undefined = () => undefined;

/** `windowTokens`: how much the model holds that the gateway chooses by itself, where that is known. */
export function setTaskSlotResolver(
  resolver: TaskSlotResolver,
  windowTokens = () => undefined as number | undefined,
): void {
  resolveSlot = resolver;
  automaticWindowTokens = windowTokens;
}

/** The model that the author gave to this kind of work, if any. */
export function resolveTaskModel(slot: TaskModelSlot): SlotAssignment | undefined {
  const lender = TASK_SLOT_FALLBACK[slot];
  return resolveSlot?.(slot) ?? (lender && resolveSlot?.(lender));
}

export function taskSlotOfAgent(role: string): TaskModelSlot | undefined {
  return Object.hasOwn(YAML_AGENT_SLOT, role) ? YAML_AGENT_SLOT[role] : undefined;
}

export function resolveTaskModelForAgent(role: string): SlotAssignment | undefined {
  const slot = taskSlotOfAgent(role);
  return slot && resolveTaskModel(slot);
}

/** What an assignment says to a model call. Without one, the gateway chooses the model. */
export function assignmentCallOptions(
  assignment: SlotAssignment | undefined,
): Pick<GenerateOptions, "modelRef" | "thinking" | "fallbacks"> {
  return {
    modelRef: assignmentModelRef(assignment),
    thinking: assignmentThinkingControl(assignment),
    fallbacks: assignmentFallbackChain(assignment),
  };
}

export function assignmentModelRef(assignment: ModelRef | undefined): ModelRef | undefined {
  return assignment && { keyId: assignment.keyId, modelId: assignment.modelId };
}

/** Undefined where the model may think as its vendor likes. */
export function assignmentThinkingControl(assignment: SlotFallbackEntry | undefined): ThinkingControl | undefined {
  const { thinking, thinkingCustom } = assignment ?? {};
  if (thinkingCustom) return { level: "custom", custom: thinkingCustom };
  return thinking && thinking !== "auto" ? { level: thinking } : undefined;
}

export function assignmentFallbackChain(assignment: SlotAssignment | undefined): GenerateFallbackEntry[] | undefined {
  if (!assignment?.fallbacks?.length) return undefined;
  return assignment.fallbacks.map((entry) => ({
    ref: { keyId: entry.keyId, modelId: entry.modelId },
    thinking: assignmentThinkingControl(entry),
  }));
}

/** The author's own figure for the model, else the catalogue's. */
export function assignmentContextWindowTokens(assignment: SlotAssignment | undefined): number | undefined {
  if (!assignment) return automaticWindowTokens();
  const { contextWindowTokens: own = 0, modelId } = assignment;
  return Number.isInteger(own) && own > 0 ? own : resolveModelInfo(modelId).limits?.contextWindow;
}

export function assignmentThinkingKind(assignment: ModelRef | undefined): ThinkingKind | undefined {
  return assignment && resolveModelInfo(assignment.modelId).thinking;
}
