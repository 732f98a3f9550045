import { z } from "zod";
import { median, variationCoefficient } from "../text/statistics";
import { findChapterOpenings } from "./chapter-openings";
import { looksLikeTitle, readHeading } from "./heading-patterns";
import { isThematicBreak, scanLines, stripAtx } from "./text-lines";

/** How a material came by its chapters: heading patterns, a model's choice, marker lines set by hand, or not at all. */
export const MATERIAL_CHAPTER_METHODS = ["regex", "llm-fallback", "manual", "none"] as const;
export const materialChapterMethodSchema = z.enum(MATERIAL_CHAPTER_METHODS);
export type MaterialChapterMethod = z.infer<typeof materialChapterMethodSchema>;

export const MATERIAL_CHAPTER_CONFIDENCE = ["high", "medium", "low", "manual"] as const;
export const materialChapterConfidenceSchema = z.enum(MATERIAL_CHAPTER_CONFIDENCE);
export type MaterialChapterConfidence = z.infer<typeof materialChapterConfidenceSchema>;

export type SplitConfidence = Exclude<MaterialChapterConfidence, "manual">;

export interface ChapterSpan {
  index: number;
  title: string | null;
  charStart: number;
  charEnd: number;
}

export interface ChapterSplit {
  chapters: ChapterSpan[];
  confidence: SplitConfidence;
  /** In the order of their first match. */
  matchedFormats: string[];
}

export interface HeadingCandidate {
  lineIndex: number;
  text: string;
}

export const SPLIT_HIGH_MIN_HITS = 3;
/** One chapter this many times longer than the middle one means that headings were missed. */
export const SPLIT_DRIFT_RATIO = 8;
export const SPLIT_HIGH_COVERAGE = 0.95;
export const SPLIT_HIGH_CV_MAX = 0.9;

/** Text before the first chapter's heading becomes a chapter without a title. */
export function splitChapters(text: string): ChapterSplit {
  const openings = findChapterOpenings(scanLines(text));
  const firstHeading = openings[0]?.start ?? text.length;
  const hasPreface = text.slice(0, firstHeading).trim() !== "";
  const starts = [...(hasPreface ? [{ start: 0, title: null }] : []), ...openings];
  return {
    chapters: starts.map(({ start, title }, index) => ({
      index,
      title,
      charStart: start,
      charEnd: starts[index + 1]?.start ?? text.length,
    })),
    confidence: assessConfidence(
      text,
      openings.map(({ start }) => start),
    ),
    matchedFormats: [...new Set(openings.map(({ format }) => format))],
  };
}

/** How far a cut can be trusted: enough headings, none obviously missed, from the beginning on, at even distances. */
export function assessConfidence(text: string, headingStarts: readonly number[]): SplitConfidence {
  const [first = text.length] = headingStarts;
  if (headingStarts.length < SPLIT_HIGH_MIN_HITS) return "low";

  const lengths = headingStarts.map((start, index) => (headingStarts[index + 1] ?? text.length) - start);
  const longest = median(lengths) * SPLIT_DRIFT_RATIO;
  if (lengths.some((length) => length > longest)) return "low";

  const coverage = 1 - first / text.length;
  const isEven = variationCoefficient(lengths) <= SPLIT_HIGH_CV_MAX;
  return coverage >= SPLIT_HIGH_COVERAGE && isEven ? "high" : "medium";
}

/** The lines that may be headings, for a model to choose from where the patterns did not suffice. */
export function extractHeadingCandidates(text: string): HeadingCandidate[] {
  const candidates: HeadingCandidate[] = [];
  let startsBlock = true;
  for (const { index, trimmed } of scanLines(text)) {
    const line = stripAtx(trimmed);
    const isText = line !== "" && !line.startsWith("<!--") && !isThematicBreak(line);
    if (isText && (readHeading(trimmed) || (startsBlock && looksLikeTitle(line)))) {
      candidates.push({ lineIndex: index, text: line });
    }
    startsBlock = trimmed === "";
  }
  return candidates;
}
