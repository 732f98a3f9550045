import type {
  CharacterRange,
  DeconChapterLabels,
  DeconEmotionalBeat,
  DeconFacts,
  DeconSpan,
  ParagraphBlock,
  ParagraphRange,
} from "@tessary/shared-contracts";
import { blocksOverlapping, buildDeconAnchor } from "../pass-frame/anchors";

const DECON_P5_SCENES_RATIO = 0.3;
const DECON_P5_SCENE_MAX_WINDOW_CHARS = 6000;
const DECON_P5_SCENE_INTENSE_BEATS: readonly DeconEmotionalBeat[] = ["上行", "层层递进", "持续动态"];
const DECON_P5_SCENE_DENSITY_WEIGHT = 3;
const DECON_P5_SCENE_KERNEL_WEIGHT = 2;
const DECON_P5_SCENE_INTENSE_BEAT_WEIGHT = 1.5;
const DECON_P5_SCENE_BEAT_WEIGHT = 0.5;

type Chapter = CharacterRange & { index: number };

export interface ChapterFindings {
  /** In the order of the chapters. */
  chapterChars: readonly number[];
  labels: ReadonlyMap<number, DeconChapterLabels>;
  facts: ReadonlyMap<number, DeconFacts>;
}

export interface SceneScore {
  chapterIndex: number;
  /** The share of the chapter that satisfies the reader. */
  highlightDensity: number;
  kernelEvents: number;
  intenseBeats: number;
  otherBeats: number;
  score: number;
}

export function scoreDeconSceneChapters(
  chapters: readonly Pick<Chapter, "index">[],
  { chapterChars, labels, facts }: ChapterFindings,
): SceneScore[] {
  return chapters.map(({ index: chapterIndex }, at) => {
    const { highlightSpans = [], emotionalBeats = [] } = labels.get(chapterIndex) ?? {};
    const chars = chapterChars[at] ?? 0;
    const highlightChars = highlightSpans.reduce((sum, span) => sum + lengthOf(span), 0);
    const highlightDensity = chars > 0 ? Math.min(1, highlightChars / chars) : 0;
    const kernelEvents = (facts.get(chapterIndex)?.events ?? []).filter(({ kernel }) => kernel).length;
    const intenseBeats = emotionalBeats.filter(({ beat }) => DECON_P5_SCENE_INTENSE_BEATS.includes(beat)).length;
    const otherBeats = emotionalBeats.length - intenseBeats;
    const score =
      DECON_P5_SCENE_DENSITY_WEIGHT * highlightDensity +
      DECON_P5_SCENE_KERNEL_WEIGHT * kernelEvents +
      DECON_P5_SCENE_INTENSE_BEAT_WEIGHT * intenseBeats +
      DECON_P5_SCENE_BEAT_WEIGHT * otherBeats;
    return { chapterIndex, highlightDensity, kernelEvents, intenseBeats, otherBeats, score };
  });
}

const lengthOf = ({ charStart, charEnd }: CharacterRange): number => Math.max(0, charEnd - charStart);

/** The chapters with the strongest scenes, the best first, and never two neighbours. */
export function selectDeconSceneCandidates(
  chapters: readonly Pick<Chapter, "index">[],
  findings: ChapterFindings,
): number[] {
  const ranked = scoreDeconSceneChapters(chapters, findings)
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || a.chapterIndex - b.chapterIndex);
  const target = Math.max(1, Math.round(chapters.length * DECON_P5_SCENES_RATIO));
  const chosen = new Set<number>();
  for (const { chapterIndex } of ranked) {
    if (chosen.size === target) break;
    if (!chosen.has(chapterIndex - 1) && !chosen.has(chapterIndex + 1)) chosen.add(chapterIndex);
  }
  return [...chosen];
}

/** The passage of a chapter that is read closely: all of a short one. Undefined when it has no paragraph. */
export function pickDeconSceneWindow(
  blocks: readonly ParagraphBlock[],
  chapter: Chapter,
  labels: DeconChapterLabels | undefined,
  facts: DeconFacts | undefined,
): DeconSpan | undefined {
  const all = blocksOverlapping(blocks, chapter);
  if (all.paraStart === all.paraEnd) return undefined;
  const charsOf = (para: number): number => {
    const { start, end } = blocks[para] ?? { start: 0, end: 0 };
    return Math.min(end, chapter.charEnd) - Math.max(start, chapter.charStart);
  };
  const { paraStart, paraEnd } = growFrom(peakBlock(blocks, all, labels, facts), all, charsOf);
  return buildDeconAnchor({ start: paraStart, end: paraEnd }, all, blocks, chapter.index);
}

/** By turns to the right and to the left, until it is long enough. A chapter that is short enough is taken whole. */
function growFrom(peak: number, all: ParagraphRange, charsOf: (para: number) => number): ParagraphRange {
  let paraStart = peak;
  let paraEnd = peak + 1;
  let chars = charsOf(peak);
  let isRightNext = true;
  while (chars < DECON_P5_SCENE_MAX_WINDOW_CHARS && (paraStart > all.paraStart || paraEnd < all.paraEnd)) {
    const growsRight: boolean = paraEnd < all.paraEnd && (isRightNext || paraStart === all.paraStart);
    chars += growsRight ? charsOf(paraEnd++) : charsOf(--paraStart);
    isRightNext = !growsRight;
  }
  return { paraStart, paraEnd };
}

/** Where the longest highlight begins, or else the longest event that carries the plot, or else the middle. */
function peakBlock(
  blocks: readonly ParagraphBlock[],
  { paraStart, paraEnd }: ParagraphRange,
  labels: DeconChapterLabels | undefined,
  facts: DeconFacts | undefined,
): number {
  const kernelSpans = (facts?.events ?? []).flatMap(({ kernel, span }) => (kernel ? [span] : []));
  const peak = longest(labels?.highlightSpans ?? []) ?? longest(kernelSpans);
  const found = peak
    ? blocks.slice(paraStart, paraEnd).findIndex(({ start, end }) => start <= peak.charStart && peak.charStart < end)
    : -1;
  return found === -1 ? paraStart + Math.floor((paraEnd - 1 - paraStart) / 2) : paraStart + found;
}

/** The first of those that are equally long. */
const longest = (spans: readonly DeconSpan[]): DeconSpan | undefined =>
  spans.toSorted((a, b) => lengthOf(b) - lengthOf(a))[0];

/** Those that lie in the window. What is said of the whole chapter stays. */
export function labelsWithinWindow(labels: DeconChapterLabels, window: CharacterRange): DeconChapterLabels {
  const isInside = ({ charStart, charEnd }: CharacterRange) => charStart < window.charEnd && charEnd > window.charStart;
  return {
    ...labels,
    hooks: labels.hooks.filter(({ span }) => isInside(span)),
    transitions: labels.transitions.filter(({ span }) => isInside(span)),
    emotionalBeats: labels.emotionalBeats.filter(({ span }) => isInside(span)),
    highlightSpans: labels.highlightSpans.filter(isInside),
    expositionSpans: labels.expositionSpans.filter(isInside),
  };
}
