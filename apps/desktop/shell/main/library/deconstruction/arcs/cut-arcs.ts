import type { ChapterHeading, DeconArc, DeconArcOrigin, DeconArcsPayload } from "@tessary/shared-contracts";
import type { LabelsByChapter } from "../chapter-labels/read-labels";

const DECON_ARC_MIN_CHARS = 30_000;
const DECON_ARC_MAX_CHARS = 100_000;
const DECON_ARC_BOUNDARY_CONFIDENCE = 0.6;
const DECON_ARC_SPLIT_CONFIDENCE = 0.3;
/** Two labelled boundaries this close speak of the same one. */
const DECON_ARC_ADJACENT_MERGE_CHAPTERS = 1;

export interface ChapterInVolume extends Pick<ChapterHeading, "volume" | "volumeTitle"> {
  index: number;
}

/** Chapters from one place in the list to another, which is no longer part of it. */
interface Segment {
  from: number;
  to: number;
}

interface Candidate {
  position: number;
  confidence: number;
}

/** Cuts a book into its large stories: at its volumes, or else where the labels see a new one begin. */
export function segmentDeconArcs(
  chapters: readonly ChapterInVolume[],
  chapterChars: readonly number[],
  labels: LabelsByChapter,
): DeconArcsPayload {
  const volumeBoundaries = detectVolumeBoundaries(chapters);
  const candidates = boundaryCandidates(chapters, labels);
  const volumes = new Set(volumeBoundaries.map(({ chapterIndex }) => chapterIndex));
  const cuts =
    volumes.size > 0
      ? [...chapters.keys()].filter((position) => volumes.has(chapters[position]?.index ?? 0))
      : cutsAtCandidates(candidates);
  const source: DeconArcOrigin = volumes.size > 0 ? "volume" : cuts.length > 0 ? "boundary" : "single";

  const sizes = runningSums(chapterChars);
  const sizeOf = ({ from, to }: Segment): number => (sizes[to] ?? 0) - (sizes[from] ?? 0);
  const starts = [0, ...cuts.filter((position) => position > 0)];
  const asCut = starts.map((from, at) => ({ from, to: starts[at + 1] ?? chapters.length }));
  const merged = mergeSmall(asCut, sizeOf);
  const split = merged.flatMap((segment) => splitLarge(segment, sizeOf, chapterChars, candidates));

  return {
    arcs: split.map(({ from, to }, index): DeconArc => {
      const [first, last] = [chapters[from], chapters[to - 1]];
      return {
        index,
        title: first ? volumeNameOf(first) : null,
        fromChapter: first?.index ?? from,
        toChapter: last?.index ?? to - 1,
        chapterCount: to - from,
        charCount: sizeOf({ from, to }),
        origin: source,
      };
    }),
    audit: {
      source,
      volumeBoundaries,
      candidatesTotal: candidates.length,
      candidatesUsed: cuts.length,
      arcsMerged: asCut.length - merged.length,
      arcsSplit: split.length - merged.length,
    },
  };
}

/** The first chapter of each volume but the one that begins the book. A single volume divides nothing. */
function detectVolumeBoundaries(chapters: readonly ChapterInVolume[]): DeconArcsPayload["audit"]["volumeBoundaries"] {
  const volumes = new Set(chapters.flatMap(({ volume }) => volume ?? []));
  if (volumes.size < 2) return [];
  return chapters.flatMap((chapter, at) => {
    const title = volumeNameOf(chapter);
    const isFirst = at > 0 && chapter.volume !== chapters[at - 1]?.volume;
    return isFirst && title !== null ? [{ chapterIndex: chapter.index, title }] : [];
  });
}

/** "第一卷 风起" */
const volumeNameOf = ({ volume, volumeTitle }: ChapterInVolume): string | null =>
  volume && volumeTitle ? `${volume} ${volumeTitle}` : volume;

function boundaryCandidates(chapters: readonly ChapterInVolume[], labels: LabelsByChapter): Candidate[] {
  return chapters.flatMap(({ index }, position) => {
    const boundary = labels.get(index)?.arcBoundary;
    return position > 0 && boundary?.isCandidate ? [{ position, confidence: boundary.confidence }] : [];
  });
}

function cutsAtCandidates(candidates: readonly Candidate[]): number[] {
  const cuts: number[] = [];
  for (const { position, confidence } of candidates) {
    const last = cuts.at(-1);
    const isNear = last !== undefined && position - last <= DECON_ARC_ADJACENT_MERGE_CHAPTERS;
    if (confidence >= DECON_ARC_BOUNDARY_CONFIDENCE && !isNear) cuts.push(position);
  }
  return cuts;
}

/** What is too small joins what stands before it; at the beginning of the book, what follows. */
function mergeSmall(segments: readonly Segment[], sizeOf: (segment: Segment) => number): Segment[] {
  const isSmall = (segment: Segment) => sizeOf(segment) < DECON_ARC_MIN_CHARS;
  const merged: Segment[] = [];
  for (const segment of segments) {
    const last = merged.at(-1);
    if (last && (isSmall(last) || isSmall(segment))) last.to = segment.to;
    else merged.push({ ...segment });
  }
  return merged;
}

function splitLarge(
  segment: Segment,
  sizeOf: (segment: Segment) => number,
  chapterChars: readonly number[],
  candidates: readonly Candidate[],
): Segment[] {
  const { from, to } = segment;
  if (to - from === 1 || sizeOf(segment) <= DECON_ARC_MAX_CHARS) return [segment];
  const middle = pickArcSplitPosition(segment, chapterChars, candidates);
  return [
    { from, to: middle },
    { from: middle, to },
  ].flatMap((half) => splitLarge(half, sizeOf, chapterChars, candidates));
}

/** Where both parts come closest to the same size. Places that the labels speak for go before all others. */
export function pickArcSplitPosition(
  { from, to }: Segment,
  chapterChars: readonly number[],
  candidates: readonly Candidate[],
): number {
  const heads = runningSums(chapterChars.slice(from, to));
  const half = (heads.at(-1) ?? 0) / 2;
  const distanceAt = (position: number) => Math.abs((heads[position - from] ?? 0) - half);

  const labelled = candidates
    .filter(({ position, confidence }) => from < position && position < to && confidence >= DECON_ARC_SPLIT_CONFIDENCE)
    .map(({ position }) => position);
  const allowed = labelled.length > 0 ? labelled : Array.from({ length: to - from - 1 }, (_, at) => from + 1 + at);
  return allowed.reduce((best, position) => (distanceAt(position) < distanceAt(best) ? position : best));
}

/** At each place the sum of all before it, and at the end the sum of all. */
function runningSums(sizes: readonly number[]): number[] {
  const sums = [0];
  for (const size of sizes) sums.push((sums.at(-1) ?? 0) + size);
  return sums;
}
