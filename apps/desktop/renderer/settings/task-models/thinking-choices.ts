import {
  type ModelProtocol,
  type ModelRef,
  resolveModelInfo,
  type SlotFallbackEntry,
  THINKING_PROFILES,
  type ThinkingKind,
  validateCustom,
} from "@tessary/shared-contracts";
import { formatTokenCount } from "../usage/format-token-count";

export const UNIFIED_LEVELS = ["off", "low", "medium", "high", "max"] as const;
export type UnifiedLevel = (typeof UNIFIED_LEVELS)[number];

export const THINKING_LEVEL_KEYS: Record<UnifiedLevel, string> = {
  off: "settings.thinkingOff",
  low: "settings.thinkingLow",
  medium: "settings.thinkingMedium",
  high: "settings.thinkingHigh",
  max: "settings.thinkingMax",
};

export type ThinkingPolicy = Pick<SlotFallbackEntry, "thinking" | "thinkingCustom">;

/** What the author can say about a model's thinking; nothing where the model takes no such word. */
export function slotThinkingInfo(ref: ModelRef | undefined, protocol: ModelProtocol | undefined) {
  if (!ref) return undefined;
  const { thinking: kind, limits } = resolveModelInfo(ref.modelId);
  if (!kind) return undefined;
  const profile = THINKING_PROFILES[kind];
  return {
    kind,
    limits,
    profile,
    protocol,
    /** Offered though the protocol cannot carry them, they would silently do nothing. */
    isBlocked: profile.levels.length > 0 && protocol !== undefined && !protocolSupportsThinking(kind, protocol),
  };
}
export type ThinkingInfo = NonNullable<ReturnType<typeof slotThinkingInfo>>;

export function protocolSupportsThinking(kind: ThinkingKind, protocol: ModelProtocol): boolean {
  if (kind === "gemini") return false;
  const isClaude = kind.startsWith("claude-");
  return protocol === "anthropic-compatible" ? isClaude || kind === "deepseek-v4" : !isClaude;
}

/** A policy that the model does not take, perhaps chosen for another one or written by hand. */
export function isStoredPolicyIllegal(
  { profile }: ThinkingInfo,
  { thinking, thinkingCustom }: ThinkingPolicy,
): boolean {
  const isLevelIllegal =
    thinking !== undefined &&
    thinking !== "auto" &&
    (!profile.levels.includes(thinking) || (thinking === "off" && !profile.offLegal));
  return isLevelIllegal || (thinkingCustom !== undefined && profile.customHint === "none");
}

/** What the select shows. `draft` is a value of the author's own that is being typed. */
export function thinkingSelectValue(
  info: ThinkingInfo,
  stored: ThinkingPolicy,
  draft: string | undefined,
): UnifiedLevel | "auto" | "custom" {
  if (info.isBlocked || isStoredPolicyIllegal(info, stored)) return "auto";
  const isCustom = stored.thinkingCustom !== undefined || (draft !== undefined && info.profile.customHint !== "none");
  return isCustom ? "custom" : (stored.thinking ?? "auto");
}

/** The policy that a typed value stands for: none for an empty one, undefined for one that the model refuses. */
export function policyOfCustom(kind: ThinkingKind, typed: string): ThinkingPolicy | undefined {
  const text = typed.trim();
  if (!text) return {};
  const check = validateCustom(kind, text);
  return check.ok ? { thinkingCustom: check.value } : undefined;
}

const UNITS = [
  [1_048_576, "M"],
  [1024, "K"],
  [1000, "K"],
] as const;

/** 131072 reads "128K". */
export function formatTokenLimit(tokens: number): string {
  const unit = UNITS.find(([size]) => tokens >= size && tokens % size === 0);
  return unit ? `${tokens / unit[0]}${unit[1]}` : formatTokenCount(tokens);
}
