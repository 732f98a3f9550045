import type { DeconArc, DeconChapterLabels, DeconFacts } from "@tessary/shared-contracts";

/** What a chapter tells. Nothing else than the named was found in it. */
export const factsOf = (found: Partial<DeconFacts> = {}): DeconFacts => ({
  synopsis: "他进了城。",
  entities: [],
  events: [],
  relationshipEdges: [],
  foreshadowPlanted: [],
  infoGap: [],
  ...found,
});

/** How a chapter works. Nothing else than the named was found in it. */
export const labelsOf = (found: Partial<DeconChapterLabels> = {}): DeconChapterLabels => ({
  hooks: [],
  transitions: [],
  emotionalBeats: [],
  plotPhase: null,
  highlightSpans: [],
  expositionSpans: [],
  arcBoundary: null,
  ...found,
});

/** The first and the last chapter of an arc. */
export type ArcRange = readonly [fromChapter: number, toChapter: number];

export const arcsOf = (ranges: readonly ArcRange[]): DeconArc[] =>
  ranges.map(([fromChapter, toChapter], index) => {
    const chapterCount = toChapter - fromChapter + 1;
    const charCount = 2000 * chapterCount;
    return { index, title: null, fromChapter, toChapter, chapterCount, charCount, origin: "boundary" };
  });
