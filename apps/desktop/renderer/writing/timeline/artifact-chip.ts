/*
 * Condenses a node's output into a short text and a tone. Only route decisions and findings yield
 * a chip; other kinds and a missing summary give undefined. The tone table lets badges use the
 * same colours.
 */
import type { ChainNodeArtifactSummary } from "@tessary/shared-contracts";
import type { BadgeTone } from "../../kit/badge";
import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import { findingToneOf } from "./finding-tones";
import { routeDecisionTone } from "./project-feed";

/** "loop": the chapter goes through another lap. */
export type ChipTone = "ok" | "warn" | "err" | "loop";

/**
 * Typed as a full record, so a new chip tone does not compile until it has a badge tone here.
 */
export const badgeToneOfChip: Record<ChipTone, BadgeTone> = {
  ok: "success",
  warn: "warning",
  err: "danger",
  loop: "work",
};

/** What a node decided, in a word. */
export function artifactChipView(
  summary: ChainNodeArtifactSummary | undefined,
  t: Lookup,
): { text: string; tone: ChipTone } | undefined {
  if (summary?.kind === "route-decision") {
    return { text: nameOf(summary.decision, t), tone: routeDecisionTone(summary.decision) };
  }
  if (summary?.kind !== "findings") return undefined;
  // Nothing found is "ok" whatever the verdict says; the verdict only supplies the words.
  if (summary.findings.length === 0)
    return { text: summary.verdict ? nameOf(summary.verdict, t) : t("chain.chip.pass"), tone: "ok" };

  const tones = summary.findings.map(({ severity }) => findingToneOf(severity));
  const hard = tones.filter((tone) => tone === "hard").length;
  const soft = tones.filter((tone) => tone === "soft").length;
  // One hard finding is enough for "err": 2 hard and 1 soft name both counts, 2 hard alone name
  // only the hard ones.
  if (hard === 0) return { text: t("chain.chip.findingsSoft", { soft }), tone: "warn" };
  const text = soft > 0 ? t("chain.chip.findings", { hard, soft }) : t("chain.chip.findingsHard", { hard });
  return { text, tone: "err" };
}
