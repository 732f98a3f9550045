import {
  type ModelLimits,
  mapLevel,
  THINKING_PROFILES,
  type ThinkingControl,
  type ThinkingKind,
  validateCustom,
} from "@tessary/shared-contracts";

/** What a thinking control comes to for one family of models. */
export interface ThinkingResolution {
  /** Whether the request says anything about thinking. */
  injected: boolean;
  on: boolean;
  /** The vendor's tier name, or a budget in tokens. */
  effort?: string;
  /** A custom value that the family does not take; empty when the control had none. */
  invalidCustom?: string;
  /** "off" was asked of a family that always thinks; it thinks as little as it can. */
  offDegraded?: boolean;
}

const NOT_INJECTED: ThinkingResolution = { injected: false, on: false };

export function resolveThinking(
  { level, custom = "" }: ThinkingControl,
  kind: ThinkingKind,
  limits?: ModelLimits,
): ThinkingResolution {
  if (level === "custom") {
    const check = validateCustom(kind, custom, limits);
    return check.ok ? { injected: true, on: true, effort: check.value } : { ...NOT_INJECTED, invalidCustom: custom };
  }
  const { on, effort } = mapLevel(kind, level);
  if (on === undefined && effort === undefined) return NOT_INJECTED;
  if (on === false && !THINKING_PROFILES[kind].offLegal) {
    return { injected: true, on: true, effort: mapLevel(kind, "low").effort, offDegraded: true };
  }
  return { injected: true, on: on !== false, effort };
}
