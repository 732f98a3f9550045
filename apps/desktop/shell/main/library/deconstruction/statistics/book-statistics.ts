/*
 * Turns the figures of single chapters into the statistics of the whole book, of its arcs and of
 * its style. The chapters are summed twice, once over the book and once over the range of each
 * arc, while the style is measured on the text itself. The same small helpers add up both levels,
 * so book and arcs are counted alike. Nothing is kept between calls, and the input is not changed.
 */
import {
  DECON_EMOTIONAL_BEATS,
  DECON_HOOK_LABEL_TYPES,
  DECON_INFO_GAP_TYPES,
  DECON_PLOT_PHASES,
  DECON_TRANSITION_LABEL_TYPES,
  type DeconArc,
  type DeconStatsPayload,
} from "@tessary/shared-contracts";
import { readSharedText, type SharedText } from "../../../ground/text-thread/shared-text";
import type { TextJob } from "../../../ground/text-thread/text-job";
import { type ChapterFigures, type Counts, countEach } from "./chapter-figures";
import { deconDistribution } from "./distribution";
import { measureStyle } from "./style-figures";

/**
 * The order of the chapters matters: highlight intervals and the way from hook to kernel are both
 * read off their sequence.
 */
export interface StatisticsInput {
  /** In the order of the book. */
  chapters: readonly ChapterFigures[];
  arcs: readonly DeconArc[];
  text: SharedText;
}

/** A long novel takes most of a second. */
export const bookStatisticsJob: TextJob<StatisticsInput, DeconStatsPayload> = {
  name: "statistics of a novel",
  // The whole computation is a single step that yields one answer.
  *answers(input) {
    yield computeDeconStats(input);
  },
};

/** Counts what the passes before have found. Later prompts quote these figures, so that no model has to guess them. */
export const computeDeconStats = ({ chapters, arcs, text }: StatisticsInput): DeconStatsPayload => ({
  book: bookFigures(chapters),
  arcs: arcs.map((arc) =>
    arcFigures(
      arc,
      chapters.filter(({ index }) => arc.fromChapter <= index && index <= arc.toChapter),
    ),
  ),
  styleStats: measureStyle(readSharedText(text)),
});

function bookFigures(chapters: readonly ChapterFigures[]): DeconStatsPayload["book"] {
  const charCount = sumOf(chapters, ({ chars }) => chars);
  const foreshadowPlantedCount = sumOf(chapters, ({ foreshadowPlanted }) => foreshadowPlanted);
  const highlightChars = chapters.flatMap((chapter) => chapter.highlightChars);
  // One entry per highlight, not per chapter, so that neighbours can be subtracted: highlights in
  // chapters 3, 3 and 5 give 0 and 2. With fewer than two highlights there is no interval.
  const highlightChapters = chapters.flatMap(({ index, highlightChars }) => highlightChars.map(() => index));
  // The density divides by units of 10,000 characters: 3 hints in 15,000 characters are 3 / 1.5 =
  // 2. A book without characters gets 0, since the division would give NaN or infinity.
  return {
    chapterCount: chapters.length,
    charCount,
    chapterChars: deconDistribution(chapters.map(({ chars }) => chars)),
    highlightCount: highlightChars.length,
    highlightChars: deconDistribution(highlightChars),
    highlightIntervalChapters: deconDistribution(
      highlightChapters.slice(1).map((chapter, at) => chapter - (highlightChapters[at] ?? 0)),
    ),
    hooksByType: addCounts(
      DECON_HOOK_LABEL_TYPES,
      chapters.map(({ hooks }) => hooks),
    ),
    transitionsByType: addCounts(
      DECON_TRANSITION_LABEL_TYPES,
      chapters.map(({ transitions }) => transitions),
    ),
    emotionalBeatsByType: addCounts(
      DECON_EMOTIONAL_BEATS,
      chapters.map(({ emotionalBeats }) => emotionalBeats),
    ),
    infoGapByType: addCounts(
      DECON_INFO_GAP_TYPES,
      chapters.map(({ infoGaps }) => infoGaps),
    ),
    foreshadowPlantedCount,
    foreshadowDensityPer10k: charCount === 0 ? 0 : foreshadowPlantedCount / (charCount / 10_000),
    expositionChars: deconDistribution(chapters.flatMap(({ expositionChars }) => expositionChars)),
    hookToKernelChapterSpan: deconDistribution(chaptersFromHookToKernel(chapters)),
  };
}

/** For every hook that is followed by something on which the plot rests, in its own chapter or a later one. */
function chaptersFromHookToKernel(chapters: readonly ChapterFigures[]): number[] {
  // The nearest kernel at or after the chapter in hand. It is carried along while the chapters are
  // walked from last to first.
  let nextKernel: number | undefined;
  // toReversed makes a copy, so the caller's order stays as it was. The spans come out back to
  // front, which does not matter to a distribution.
  return chapters.toReversed().flatMap(({ index, hooks, hasKernel }) => {
    // This must come before the line below, so that a kernel in the hook's own chapter counts as
    // distance 0.
    if (hasKernel) nextKernel = index;
    // One entry per hook: two hooks in chapter 3 with the next kernel in chapter 5 give 2, 2.
    // Hooks after the last kernel give nothing.
    return nextKernel === undefined ? [] : new Array<number>(totalOf(hooks)).fill(nextKernel - index);
  });
}

/**
 * Expects the chapters already narrowed to the arc, whose bounds are both inclusive. A chapter
 * without a plot phase adds nothing to the phase counts, because flatMap drops the empty list.
 */
const arcFigures = (
  { index, fromChapter, toChapter }: DeconArc,
  chapters: readonly ChapterFigures[],
): DeconStatsPayload["arcs"][number] => ({
  index,
  fromChapter,
  toChapter,
  chapterCount: chapters.length,
  charCount: sumOf(chapters, ({ chars }) => chars),
  chapterChars: deconDistribution(chapters.map(({ chars }) => chars)),
  hookCount: sumOf(chapters, ({ hooks }) => totalOf(hooks)),
  transitionCount: sumOf(chapters, ({ transitions }) => totalOf(transitions)),
  highlightCount: sumOf(chapters, ({ highlightChars }) => highlightChars.length),
  emotionalBeatCount: sumOf(chapters, ({ emotionalBeats }) => totalOf(emotionalBeats)),
  infoGapCount: sumOf(chapters, ({ infoGaps }) => totalOf(infoGaps)),
  foreshadowPlantedCount: sumOf(chapters, ({ foreshadowPlanted }) => foreshadowPlanted),
  plotPhaseCounts: addCounts(DECON_PLOT_PHASES, [countEach(chapters.flatMap(({ plotPhase }) => plotPhase ?? []))]),
});

/** Every key stands in the answer, in the order given. */
const zeroRecord = (keys: readonly string[]): Record<string, number> => Object.fromEntries(keys.map((key) => [key, 0]));

/**
 * Sums many counts key by key. A type that did not occur still shows up as 0, and a key outside
 * the given list is left out, whereas totalOf counts whatever keys there are.
 */
function addCounts(keys: readonly string[], counts: readonly Counts[]): Record<string, number> {
  const sums = zeroRecord(keys);
  for (const key of keys) sums[key] = sumOf(counts, (each) => each[key] ?? 0);
  return sums;
}

const totalOf = (counts: Counts): number => sumOf(Object.values(counts), (count) => count);

const sumOf = <Item>(items: readonly Item[], measure: (item: Item) => number): number =>
  items.reduce((sum, item) => sum + measure(item), 0);
