import type { ThinkingKind } from "../model-configuration";
import type { ThinkingLevel } from "../model-reference";
import { CLAUDE_BUDGET_LEVELS } from "./thinking-profiles";

/** What a level means to a family of models. Empty: nothing is sent, and the vendor's default applies. */
export interface ThinkingMapping {
  on?: boolean;
  /** A vendor's tier name, or a budget in tokens. */
  effort?: string;
}

type LevelMap = Record<Exclude<ThinkingLevel, "auto" | "custom">, ThinkingMapping>;

const levels = (off: ThinkingMapping, low: string, medium: string, high: string, max: string): LevelMap => ({
  off,
  low: { effort: low },
  medium: { effort: medium },
  high: { effort: high },
  max: { effort: max },
});

const OFF = { on: false };
const ON_ONLY = { on: true };
const threeTiers = levels(OFF, "low", "high", "high", "max");
const switchOnly: LevelMap = { off: OFF, low: ON_ONLY, medium: ON_ONLY, high: ON_ONLY, max: ON_ONLY };
const fourTiers = levels(OFF, "low", "medium", "high", "max");
const { low, medium, high, max } = CLAUDE_BUDGET_LEVELS;

const LEVEL_MAPS: Record<ThinkingKind, LevelMap> = {
  "glm-forced-effort": threeTiers,
  "glm-forced-basic": switchOnly,
  "glm-dynamic-effort": threeTiers,
  "glm-dynamic-basic": switchOnly,
  "kimi-k3": threeTiers,
  "kimi-k2": switchOnly,
  "kimi-k27-forced": switchOnly,
  "deepseek-v4": threeTiers,
  "claude-forced": fourTiers,
  "claude-5": fourTiers,
  "claude-4x": fourTiers,
  "claude-budget": levels(OFF, low, medium, high, max),
  gemini: { off: {}, low: {}, medium: {}, high: {}, max: {} },
  "openai-o": levels(OFF, "low", "medium", "high", "high"),
  gpt5: levels({ effort: "none" }, "low", "medium", "high", "max"),
};

/** Whether a kind can be switched off at all is told by its profile, not here. */
export function mapLevel(kind: ThinkingKind, level: Exclude<ThinkingLevel, "custom">): ThinkingMapping {
  return level === "auto" ? {} : LEVEL_MAPS[kind][level];
}
