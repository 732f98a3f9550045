/*
 * Reduces the labels and facts of one chapter to plain numbers that can be added up later without
 * looking at the text again. Types are tallied by name, spans become lengths, and events shrink to
 * whether one of them is a kernel.
 */
import type { DeconChapterLabels, DeconFacts, DeconPlotPhase, DeconSpan } from "@tessary/shared-contracts";

export type Counts = Readonly<Record<string, number>>;

/** What one chapter adds to the figures of its arc and its book. */
export interface ChapterFigures {
  index: number;
  chars: number;
  hooks: Counts;
  transitions: Counts;
  emotionalBeats: Counts;
  infoGaps: Counts;
  highlightChars: readonly number[];
  expositionChars: readonly number[];
  foreshadowPlanted: number;
  /** Something happens on which the plot rests. */
  hasKernel: boolean;
  plotPhase: DeconPlotPhase | undefined;
}

/**
 * Labels and facts may each be missing. The chapter then keeps its index and size and adds zeros
 * and empty lists, so the sums above need no special case.
 */
export const chapterFigures = (
  index: number,
  chars: number,
  labels: DeconChapterLabels | undefined,
  facts: DeconFacts | undefined,
): ChapterFigures => ({
  index,
  chars,
  hooks: countEach(labels?.hooks.map(({ type }) => type)),
  transitions: countEach(labels?.transitions.map(({ type }) => type)),
  emotionalBeats: countEach(labels?.emotionalBeats.map(({ beat }) => beat)),
  infoGaps: countEach(facts?.infoGap.map(({ type }) => type)),
  highlightChars: labels?.highlightSpans.map(lengthOf) ?? [],
  expositionChars: labels?.expositionSpans.map(lengthOf) ?? [],
  foreshadowPlanted: facts?.foreshadowPlanted.length ?? 0,
  hasKernel: facts?.events.some(({ kernel }) => kernel) ?? false,
  plotPhase: labels?.plotPhase ?? undefined,
});

/**
 * charEnd is exclusive: a span from 10 to 19 has length 9.
 */
const lengthOf = ({ charStart, charEnd }: DeconSpan): number => charEnd - charStart;

/**
 * Holds just the keys that occur, so readers must take a missing key as 0.
 */
export function countEach(found: readonly string[] = []): Counts {
  const counts: Record<string, number> = {};
  for (const key of found) counts[key] = (counts[key] ?? 0) + 1;
  return counts;
}
