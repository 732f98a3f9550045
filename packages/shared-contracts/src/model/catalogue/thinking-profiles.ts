import type { ThinkingKind } from "../model-configuration";
import type { ThinkingLevel } from "../model-reference";

/** How a family of models takes thinking controls and gives its reasoning back. */
export interface ThinkingProfile {
  /** What a task slot may choose besides "auto". */
  levels: readonly ThinkingLevel[];
  /** Whether thinking can be switched off at all. */
  offLegal: boolean;
  externalForm: "reasoning-field" | "thinking-blocks" | "none" | "unknown";
  /** What a value of the author's own may be: a vendor's tier name, a budget in tokens, or nothing. */
  customHint: "enum" | "numeric" | "none";
  customEnumValues?: readonly string[];
  /** In tokens, for models whose output ceiling is unknown. */
  numericRange?: { min: number; max: number };
  /** The model takes no temperature while it thinks. */
  dropTemperature: boolean;
  /** Reasoning and answer share the output cap; below this many tokens there is no room for both. */
  minTotalTokens?: number;
  /** Whether earlier reasoning must travel back with later turns. */
  reasoningRoundTrip: "required" | "optional" | "none";
}

export const ON: readonly ThinkingLevel[] = ["off", "low", "medium", "high", "max"];

/** Thinking budgets in tokens, as the text that a custom value would be. */
export const CLAUDE_BUDGET_LEVELS = { low: "2048", medium: "8192", high: "16384", max: "32768" } as const;

const glm = {
  levels: ON,
  offLegal: true,
  externalForm: "reasoning-field",
  customHint: "none",
  dropTemperature: false,
  reasoningRoundTrip: "optional",
} as const satisfies ThinkingProfile;

const kimi = { ...glm, dropTemperature: true } as const satisfies ThinkingProfile;

const claude = {
  levels: ON,
  offLegal: true,
  externalForm: "thinking-blocks",
  customHint: "enum",
  customEnumValues: ["low", "medium", "high", "xhigh", "max"],
  dropTemperature: true,
  minTotalTokens: 64_000,
  reasoningRoundTrip: "required",
} as const satisfies ThinkingProfile;

const openAi = {
  levels: ON,
  offLegal: true,
  externalForm: "none",
  customHint: "enum",
  dropTemperature: true,
  reasoningRoundTrip: "none",
} as const satisfies ThinkingProfile;

const EVERY_TIER = ["none", "minimal", "low", "medium", "high", "xhigh", "max"];

export const THINKING_PROFILES: Readonly<Record<ThinkingKind, ThinkingProfile>> = {
  "glm-forced-effort": { ...glm, offLegal: false, customHint: "enum", customEnumValues: ["low", "high", "max"] },
  "glm-forced-basic": { ...glm, offLegal: false },
  "glm-dynamic-effort": { ...glm, customHint: "enum", customEnumValues: EVERY_TIER },
  "glm-dynamic-basic": glm,
  "kimi-k3": {
    ...kimi,
    offLegal: false,
    customHint: "enum",
    customEnumValues: ["low", "high", "max"],
    minTotalTokens: 16_000,
    reasoningRoundTrip: "required",
  },
  "kimi-k2": kimi,
  "kimi-k27-forced": { ...kimi, offLegal: false, reasoningRoundTrip: "required" },
  "deepseek-v4": {
    levels: ON,
    offLegal: true,
    externalForm: "reasoning-field",
    customHint: "enum",
    customEnumValues: ["low", "medium", "high", "xhigh", "max"],
    dropTemperature: true,
    reasoningRoundTrip: "required",
  },
  "claude-forced": { ...claude, offLegal: false },
  "claude-5": claude,
  "claude-4x": claude,
  "claude-budget": {
    levels: ON,
    offLegal: true,
    externalForm: "thinking-blocks",
    customHint: "numeric",
    numericRange: { min: 1024, max: 32_768 },
    dropTemperature: true,
    reasoningRoundTrip: "required",
  },
  gemini: {
    levels: [],
    offLegal: true,
    externalForm: "unknown",
    customHint: "none",
    dropTemperature: false,
    reasoningRoundTrip: "none",
  },
  "openai-o": { ...openAi, offLegal: false, customEnumValues: ["low", "medium", "high"] },
  gpt5: { ...openAi, customEnumValues: EVERY_TIER },
};
