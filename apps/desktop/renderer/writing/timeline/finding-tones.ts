import type { BadgeTone } from "../../kit/badge";
import type { Lookup } from "../../locales/translate";

/** How grave a finding is: "hard" ones stand in the chapter's way. */
export type FindingTone = "hard" | "soft" | "neutral";

const TONES = {
  hard: "hard",
  soft: "soft",
  block: "hard",
  warn: "soft",
  info: "neutral",
  missing: "hard",
  "under-developed": "hard",
} as const satisfies Record<string, FindingTone>;

/** A severity that nobody here knows is neutral. */
export const findingToneOf = (severity: string): FindingTone =>
  Object.hasOwn(TONES, severity) ? TONES[severity as keyof typeof TONES] : "neutral";

export const severityLabel = (severity: string, t: Lookup): string =>
  Object.hasOwn(TONES, severity) ? t(`chain.sev.${severity}`) : severity;

export const badgeToneOfFinding: Record<FindingTone, BadgeTone> = {
  hard: "danger",
  soft: "warning",
  neutral: "plain",
};
