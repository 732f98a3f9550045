import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import {
  type ChapterDivision,
  type ChapterSpan,
  type ChapterSplit,
  canonicalBlank,
  composeDerivedText,
  extractHeadingCandidates,
  type HeadingCandidate,
  joinSubtitleCues,
  type Material,
  normalizeMaterialText,
  parseChapterMarkers,
  parseSubtitle,
  rebuildChaptersFromMarkers,
  type SubtitleFormat,
  scanLines,
  shingleSimilarity,
  splitChapters,
  stripChapterMarkerLines,
} from "@tessary/shared-contracts";
import { contentHashOf } from "../../../ground/content-hash";
import { readSharedText, type SharedText, shareAsFile, shareText } from "../../../ground/text-thread/shared-text";
import type { TextJob } from "../../../ground/text-thread/text-job";
import { type Speech, speechOf } from "./polish-subtitles";

// A novel of five million characters takes a good part of a second in each of these.

const jobOf = <Input, Answer>(name: string, answer: (input: Input) => Answer): TextJob<Input, Answer> => ({
  name,
  *answers(input) {
    yield answer(input);
  },
});

/** Of a long text its beginning tells whether it is still the same one. */
const ATTACHMENT_SAMPLE_MAX_CHARS = 8000;

export interface SubtitleText {
  speech: Speech;
  /** What the parser remarked. */
  parserNotes: string[];
}

export const readSubtitleJob = jobOf(
  "text of subtitles",
  ({ bytes, format }: { bytes: Uint8Array; format: SubtitleFormat }): SubtitleText => {
    const { cues, notes } = parseSubtitle(decodeFileToUtf8(bytes), format);
    return { speech: speechOf(joinSubtitleCues(cues)), parserNotes: notes };
  },
);

/** The derived text that a source has already, beside the text that the source has now. */
export interface FormerDerivedText {
  derived: SharedText;
  /** Without its marker lines. */
  text: SharedText;
  isBlank: boolean;
  contentHash: string;
  /** But for the number of empty lines. */
  equalsSource: boolean;
  /** From 0 to 1. */
  similarity: number;
  hasMarkers: boolean;
  hasManualMarkers: boolean;
}

export interface ComparedSource {
  text: SharedText;
  isBlank: boolean;
  contentHash: string;
  former?: FormerDerivedText;
}

export const compareSourceJob = jobOf(
  "material beside its derived text",
  ({ content, derived }: { content: SharedText; derived?: Uint8Array }): ComparedSource => {
    const text = normalizeMaterialText(readSharedText(content));
    const source = { text: shareText(text), isBlank: text.trim() === "", contentHash: contentHashOf(text) };
    return derived === undefined ? source : { ...source, former: formerText(decodeFileToUtf8(derived), text) };
  },
);

function formerText(derived: string, source: string): FormerDerivedText {
  const text = stripChapterMarkerLines(derived);
  const markers = parseChapterMarkers(derived);
  const [sample, sourceSample] = [text, source].map((whole) => whole.slice(0, ATTACHMENT_SAMPLE_MAX_CHARS));
  return {
    derived: shareText(derived),
    text: shareText(text),
    isBlank: text.trim() === "",
    contentHash: contentHashOf(text),
    equalsSource: canonicalBlank(text) === canonicalBlank(source),
    similarity: shingleSimilarity(sample ?? "", sourceSample ?? ""),
    hasMarkers: markers.length > 0,
    hasManualMarkers: markers.some(({ method }) => method === "manual"),
  };
}

export const splitChaptersJob = jobOf(
  "chapters by their headings",
  (text: SharedText): ChapterSplit => splitChapters(readSharedText(text)),
);

/** A line that may begin a chapter, with what a model needs to judge it. */
export interface ChapterCandidate extends HeadingCandidate {
  start: number;
  /** The lines around it, cut short and empty where there is none. */
  previous: string;
  next: string;
}

export interface ChapterCandidates {
  count: number;
  /** Empty where there are more than asked for. */
  candidates: ChapterCandidate[];
}

const PROMPT_CONTEXT_MAX_CHARS = 40;

export const chapterCandidatesJob = jobOf(
  "lines that may begin a chapter",
  ({ text: shared, most }: { text: SharedText; most: number }): ChapterCandidates => {
    const text = readSharedText(shared);
    const found = extractHeadingCandidates(text);
    if (found.length > most) return { count: found.length, candidates: [] };
    const lines = scanLines(text);
    const contextAt = (index: number) => (lines[index]?.trimmed ?? "").slice(0, PROMPT_CONTEXT_MAX_CHARS);
    const candidates = found.map(({ lineIndex, text }) => ({
      lineIndex,
      text,
      start: lines[lineIndex]?.start ?? 0,
      previous: contextAt(lineIndex - 1),
      next: contextAt(lineIndex + 1),
    }));
    return { count: found.length, candidates };
  },
);

export type ChapterBound = Omit<ChapterSpan, "index">;

export interface TextToDivide {
  text: SharedText;
  /** With none the derived text is the text itself. */
  bounds: readonly ChapterBound[];
  division: ChapterDivision;
  /** The derived text that there is. */
  former?: SharedText;
}

export interface ComposedText {
  chapters: Material["chapters"];
  /** In UTF-8. Missing when it is the former one. */
  derived?: Uint8Array;
}

export const composeDerivedJob = jobOf(
  "derived text with its chapters",
  ({ text: shared, bounds, division, former }: TextToDivide): ComposedText => {
    const text = readSharedText(shared);
    const { derived, chapters } =
      bounds.length === 0
        ? { derived: text, chapters: [] }
        : composeDerivedText(text, tileBoundaries(text, bounds), division);
    return former && readSharedText(former) === derived ? { chapters } : { chapters, derived: shareAsFile(derived) };
  },
);

/** What lies between two chapters belongs to the earlier one, and what lies before the first to that. */
function tileBoundaries(text: string, bounds: readonly ChapterBound[]): ChapterBound[] {
  return bounds.map(({ title, charStart }, at) => ({
    title,
    charStart: at === 0 ? 0 : charStart,
    charEnd: bounds[at + 1]?.charStart ?? text.length,
  }));
}

export const rebuildChaptersJob = jobOf("chapters by their marker lines", (derived: SharedText) =>
  rebuildChaptersFromMarkers(readSharedText(derived)),
);

export const materialTextJobs = [
  readSubtitleJob,
  compareSourceJob,
  splitChaptersJob,
  chapterCandidatesJob,
  composeDerivedJob,
  rebuildChaptersJob,
];
