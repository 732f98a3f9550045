/*
 * Reads how hard a slot's model should think from the flat lines of a slots file, under a prefix
 * such as `dialogue` or `dialogue.fallbacks.1`. The model id selects a thinking profile, and the
 * level and the custom text are checked against it separately, so one can be dropped while the
 * other stays. A refusal goes through a callback that adds the slot's label to the message;
 * nothing is thrown for it.
 */
import {
  resolveModelInfo,
  type SlotFallbackEntry,
  slotFallbackEntrySchema,
  THINKING_PROFILES,
  type ThinkingProfile,
} from "@tessary/shared-contracts";
import { type FlatLines, hasTrailingComment, type WarnOfLine } from "../../ground/flat-file";

type ThinkingPolicy = Pick<SlotFallbackEntry, "thinking" | "thinkingCustom">;

/**
 * How much the model of a slot is to think. What that model cannot take is dropped with a warning, and the slot keeps
 * its model.
 */
export function readSlotPolicyFields(
  lines: FlatLines,
  prefix: string,
  modelId: string,
  label: string,
  warn: WarnOfLine,
): ThinkingPolicy {
  const { thinking: kind } = resolveModelInfo(modelId);
  const profile = kind && THINKING_PROFILES[kind];
  const thinking = readLevel(lines.get(`${prefix}.thinking`), profile, (value, problem) => {
    warn({ modelId, value }, `${problem.replace("%", label)} — thinking policy ignored for this slot`);
  });
  const thinkingCustom = readCustom(lines.get(`${prefix}.thinkingCustom`), profile, (value, problem) => {
    warn({ modelId, value }, `${problem.replace("%", `${label}Custom`)} — custom policy ignored for this slot`);
  });
  // A refused or absent value leaves its key out altogether, so spreading the result over a model
  // choice adds nothing.
  return { ...(thinking && { thinking }), ...(thinkingCustom && { thinkingCustom }) };
}

type Refuse = (value: unknown, problem: string) => void;

function readLevel(stored: unknown, profile: ThinkingProfile | undefined, refuse: Refuse): ThinkingPolicy["thinking"] {
  if (stored === undefined) return undefined;
  const { data: level } = slotFallbackEntrySchema.shape.thinking.safeParse(String(stored).trim());
  if (!level) {
    refuse(stored, "illegal % value");
    return undefined;
  }
  // Without a profile, any level that the schema knows passes. With one, `off` needs both a place
  // in `levels` and `offLegal`.
  const canTake = !profile || (profile.levels.includes(level) && (level !== "off" || profile.offLegal));
  if (level === "auto" || canTake) return level;
  refuse(stored, "% value not legal for this model");
  return undefined;
}

/** Whether a tier's name or a budget fits the model is judged when the slot is used. */
function readCustom(stored: unknown, profile: ThinkingProfile | undefined, refuse: Refuse): string | undefined {
  if (stored === undefined) return undefined;
  const value = typeof stored === "string" || typeof stored === "number" ? String(stored).trim() : "";
  // A value such as `# none` is a note with nothing before it, so it counts as no value.
  if (value === "" || value.startsWith("#") || hasTrailingComment(value)) {
    refuse(stored, "illegal % value");
    return undefined;
  }
  // A model without a profile passes here too, since `undefined` differs from "none".
  if (profile?.customHint !== "none") return value;
  refuse(stored, "% not supported by this model");
  return undefined;
}
