import type { ModelLimits, ThinkingKind } from "../model-configuration";
import { THINKING_PROFILES } from "./thinking-profiles";

export type CustomThinkingCheck = { ok: true; value: string } | { ok: false; reason: string };

/**
 * Checks a thinking value of the author's own. With the model's limits a budget may reach up to its output ceiling;
 * without them the range of its family holds.
 */
export function validateCustom(kind: ThinkingKind, value: string, limits?: ModelLimits): CustomThinkingCheck {
  const { customHint, customEnumValues = [], numericRange } = THINKING_PROFILES[kind];
  if (customHint === "enum") {
    if (customEnumValues.includes(value)) return { ok: true, value };
    const allowed = customEnumValues.join(", ") || "none";
    return { ok: false, reason: `unsupported thinking tier '${value}' for ${kind} (allowed: ${allowed})` };
  }
  if (customHint === "numeric") {
    const { min = 0, max: familyMax = Number.MAX_SAFE_INTEGER } = numericRange ?? {};
    const max = limits?.maxOutputTokens ? limits.maxOutputTokens - 1 : familyMax;
    const budget = decimalNumber(value);
    if (Number.isInteger(budget) && budget >= min && budget <= max) return { ok: true, value: String(budget) };
    return { ok: false, reason: `thinking budget for ${kind} must be an integer between ${min} and ${max}` };
  }
  return { ok: false, reason: `${kind} does not support custom thinking values` };
}

/** `Number` alone would also read an empty text as 0 and take hexadecimal digits. */
function decimalNumber(text: string): number {
  return /^\s*[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?\s*$/i.test(text) ? Number(text) : Number.NaN;
}
