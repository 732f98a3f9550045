import {
  type ChapterDivision,
  type DerivedChapter,
  type MaterialChapterDetection,
  mapParagraphRanges,
  parseChapterMarkers,
  rebuildChaptersFromMarkers,
  splitChapters,
} from "@tessary/shared-contracts";

export interface DividedText {
  chapters: DerivedChapter[];
  detection: ChapterDivision & Partial<MaterialChapterDetection>;
}

/**
 * The chapters that a derived text shows. Marker lines come before headings: the author may have set them. Undefined where
 * it shows none, and what is known of them holds.
 */
export function chaptersOfText(derived: string): DividedText | undefined {
  if (parseChapterMarkers(derived).length > 0) {
    const { chapters, division } = rebuildChaptersFromMarkers(derived);
    return chapters.length > 0 ? { chapters, detection: division } : undefined;
  }
  const { chapters, confidence, matchedFormats } = splitChapters(derived);
  if (confidence === "low" || chapters.length === 0) return undefined;
  const division = { method: "regex", confidence } as const;
  return {
    chapters: mapParagraphRanges(derived, chapters).map((chapter) => ({ ...chapter, ...division })),
    detection: { ...division, matchedFormats },
  };
}
