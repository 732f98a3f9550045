import type { ChapterSpan, DeconArc, ParagraphBlock } from "@tessary/shared-contracts";
import type { LabelsByChapter } from "../chapter-labels/read-labels";
import { largestOf, lengthOf, longestBlockInChapter, quotePassage } from "./longest-passage";

const DECON_P4_STYLE_SAMPLE_CHAR_CAP = 1200;
const DECON_P4_STYLE_SAMPLES_TOTAL_CAP = 15000;
/** A longer book has more samples than a prompt can hold. */
const ARCS_THAT_MAY_BE_CUT_OFF = 20;

export interface StyleSample {
  /** Where in the book it stands. */
  label: string;
  text: string;
}

export interface StyleSamples {
  samples: StyleSample[];
  droppedForCap: number;
}

type Arcs = readonly Pick<DeconArc, "fromChapter" | "toChapter">[];

/** Passages from a whole long novel: rather from fewer of its arcs than from its beginning alone. */
export function sampleWholeBook(all: Arcs, collect: (arcs: Arcs) => StyleSamples): StyleSamples {
  let arcs = all;
  let collected = collect(arcs);
  while (all.length > ARCS_THAT_MAY_BE_CUT_OFF && arcs.length > 1 && collected.droppedForCap > 0) {
    arcs = arcs.filter((_, position) => position % 2 === 0);
    collected = collect(arcs);
  }
  return collected;
}

/** The longest paragraphs where each arc begins, turns and ends, and the book's climax. */
export function collectDeconStyleSamples(
  derived: string,
  blocks: readonly ParagraphBlock[],
  chapters: readonly ChapterSpan[],
  arcs: Arcs,
  labelsByChapter: LabelsByChapter,
  chapterLabel: (chapterIndex: number) => string,
): StyleSamples {
  const collected: StyleSamples = { samples: [], droppedForCap: 0 };
  let total = 0;
  const add = (label: string, from: number, to: number): void => {
    const text = quotePassage(derived, from, to, DECON_P4_STYLE_SAMPLE_CHAR_CAP);
    if (total + text.length > DECON_P4_STYLE_SAMPLES_TOTAL_CAP) {
      collected.droppedForCap += 1;
      return;
    }
    total += text.length;
    collected.samples.push({ label, text });
  };

  const wholeBook = { fromChapter: chapters[0]?.index ?? 0, toChapter: chapters.at(-1)?.index ?? 0 };
  for (const { fromChapter, toChapter } of arcs.length > 0 ? arcs : [wholeBook]) {
    const inArc = chapters.filter(({ index }) => fromChapter <= index && index <= toChapter);
    const last = inArc.length - 1;
    for (const position of new Set([0, Math.floor(last / 2), last])) {
      const chapter = inArc[position];
      const block = chapter && blocks[longestBlockInChapter(chapter, blocks)];
      if (!block) continue;
      const role = position === 0 ? "弧首" : position === last ? "弧尾" : "弧中";
      const label = `弧 ${fromChapter}-${toChapter} 章 · ${chapterLabel(chapter.index)}（${role}）`;
      add(label, block.start, block.end);
    }
  }

  const climax = largestOf([...labelsByChapter], ([, { highlightSpans }]) => highlightSpans.length);
  const highlight = climax && largestOf(climax[1].highlightSpans, lengthOf);
  if (highlight) {
    const label = `高潮对照 · ${chapterLabel(climax[0])}（爽点段峰值章）`;
    add(label, highlight.charStart, highlight.charEnd);
  }
  return collected;
}
