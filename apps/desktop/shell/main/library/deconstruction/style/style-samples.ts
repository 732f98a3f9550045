import {
  type ChapterSpan,
  type CharacterRange,
  cutText,
  type DeconArc,
  isChapterMarker,
  isTextLine,
  spreadEvenly,
} from "@tessary/shared-contracts";
import type { LabelsByChapter } from "../chapter-labels/read-labels";
import type { Book } from "../pass-frame/open-pass";
import { largestOf, lengthOf } from "./longest-passage";

const DECON_P4_STYLE_SAMPLE_CHAR_CAP = 1200;
const DECON_P4_STYLE_SAMPLES_TOTAL_CAP = 15000;
/** Of more arcs each sample would be too short to show a manner. */
const DECON_P4_STYLE_SAMPLED_ARCS = 16;
const SEARCHED_CHARS = 4000;

export interface StyleSample {
  /** Where in the book it stands. */
  label: string;
  text: string;
}

interface Place {
  label: string;
  lines: readonly string[];
  /** 0 at the beginning of the lines, 1 at their end. */
  at: number;
}

type SampledBook = Pick<Book, "derived" | "shortLabel"> & { material: { chapters: readonly ChapterSpan[] } };
type Arcs = readonly Pick<DeconArc, "fromChapter" | "toChapter">[];

/** How the book sounds where its arcs begin, turn and end, and at its climax. Together the samples fill one question. */
export function collectDeconStyleSamples(book: SampledBook, arcs: Arcs, labels: LabelsByChapter): StyleSample[] {
  const { chapters } = book.material;
  const wholeBook = { fromChapter: chapters[0]?.index ?? 0, toChapter: chapters.at(-1)?.index ?? 0 };
  const sampled = spreadEvenly(arcs.length > 0 ? arcs : [wholeBook], DECON_P4_STYLE_SAMPLED_ARCS);
  const places = [...sampled.flatMap((arc) => placesInArc(book, arc)), ...climaxOf(book, labels)];
  const size = Math.min(
    DECON_P4_STYLE_SAMPLE_CHAR_CAP,
    Math.floor(DECON_P4_STYLE_SAMPLES_TOTAL_CAP / Math.max(1, places.length)),
  );
  return places.map(({ label, lines, at }) => ({ label, text: stretchOf(lines, at, size) }));
}

function placesInArc(book: SampledBook, { fromChapter, toChapter }: Arcs[number]): Place[] {
  const { shortLabel, material } = book;
  const told = material.chapters.filter(
    ({ index, charStart, charEnd }) => fromChapter <= index && index <= toChapter && charStart < charEnd,
  );
  const last = told.length - 1;
  return [...new Set([0, Math.floor(last / 2), last])].flatMap((position) => {
    const chapter = told[position];
    if (!chapter) return [];
    const [role, at] = position === 0 ? ["弧首", 0] : position === last ? ["弧尾", 1] : ["弧中", 0.5];
    const arc = `${shortLabel(fromChapter)}至${shortLabel(toChapter)}`;
    return [{ label: `${arc} · ${shortLabel(chapter.index)}（${role}）`, lines: linesNear(book, chapter, at), at }];
  });
}

/** From the longest highlight on, in the chapter that has most of them. */
function climaxOf(book: SampledBook, labels: LabelsByChapter): Place[] {
  const [index, strongest] = largestOf([...labels], ([, { highlightSpans }]) => highlightSpans.length) ?? [];
  const highlight = largestOf(strongest?.highlightSpans ?? [], lengthOf);
  const chapter = book.material.chapters.find((candidate) => candidate.index === index);
  if (!highlight || !chapter) return [];
  const lines = linesNear(book, { charStart: highlight.charStart, charEnd: chapter.charEnd }, 0);
  return [{ label: `高潮对照 · ${book.shortLabel(chapter.index)}（爽点段峰值章）`, lines, at: 0 }];
}

/** Those of the story around a place, from 0 to 1, in a range. All of a book without chapters would take too long. */
function linesNear({ derived }: SampledBook, { charStart, charEnd }: CharacterRange, at: number): string[] {
  const from = charStart + Math.floor(Math.max(0, charEnd - charStart - SEARCHED_CHARS) * at);
  const lineFeed = derived.indexOf("\n", from + SEARCHED_CHARS);
  const [start, end] = [derived.lastIndexOf("\n", from - 1) + 1, lineFeed === -1 ? charEnd : lineFeed];
  const lines = derived.slice(Math.max(charStart, start), Math.min(charEnd, end)).split("\n");
  return lines.map((line) => line.trim()).filter((line) => isTextLine(line) && !isChapterMarker(line));
}

/** Whole lines, as many as there is room for. A line that is longer is cut. */
function stretchOf(lines: readonly string[], at: number, size: number): string {
  const lengths = lines.map((line) => line.length + 1);
  const from = (lengths.reduce((sum, length) => sum + length, 0) - size) * at;
  const stretch: string[] = [];
  let offset = 0;
  let room = size;
  for (const [position, line] of lines.entries()) {
    const length = lengths[position] ?? 0;
    if (offset >= from && length <= room + 1) {
      stretch.push(line);
      room -= length;
    } else if (stretch.length > 0) break;
    offset += length;
  }
  return stretch.length > 0 ? stretch.join("\n") : cutText(lines[Math.round((lines.length - 1) * at)] ?? "", size, "");
}
