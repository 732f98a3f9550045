import type { ReactNode } from "react";
import { Badge, type BadgeTone } from "../../kit/badge";

export type StateTone = "positive" | "warning" | "conflict" | "error" | "neutral";

const TONES: Record<StateTone, BadgeTone> = {
  positive: "success",
  warning: "warning",
  conflict: "warning",
  error: "danger",
  neutral: "plain",
};

/** How something in the settings stands, in a word. Around it goes a `Tooltip` where there is more to say. */
export function StateChip({ tone, children }: { tone: StateTone; children: ReactNode }) {
  return <Badge tone={TONES[tone]}>{children}</Badge>;
}
