import { z } from "zod";
import { countFromZero } from "../record-rules/field-rules";
import { characterBoundary } from "../text/character-boundary";
import { scanParagraphBlocks } from "./paragraph-blocks";
import { isThematicBreak } from "./text-lines";

/** A passage of a chapter as search finds it. Ends are exclusive, offsets and paragraph numbers count within the chapter. */
export const chapterChunkSchema = z.object({
  index: countFromZero,
  paraStart: countFromZero,
  paraEnd: countFromZero,
  charStart: countFromZero,
  charEnd: countFromZero,
  text: z.string(),
  /** Set where a sentence was so long that it had to be cut anywhere. */
  degenerate: z.boolean().optional(),
});
export type ChapterChunk = z.infer<typeof chapterChunkSchema>;

/** A growing chunk that has reached this length is closed. */
export const CHUNK_TARGET_CHARS = 400;
export const CHUNK_MAX_CHARS = 500;
/** A shorter remainder says too little on its own and joins the chunk before it. */
export const CHUNK_FLOOR_CHARS = 50;

const SENTENCE_ENDERS = /([。！？…；」』]+)[ \t\v\f\r]*/g;

type Span = Omit<ChapterChunk, "index" | "text">;

/** Cuts at paragraphs, within long paragraphs at sentences, and never lets a chunk reach across a scene break. */
export function chunkChapter(text: string): ChapterChunk[] {
  return paragraphStretches(text)
    .flatMap((paragraphs) => chunkStretch(text, paragraphs))
    .map((span, index) => ({ index, ...span, text: text.slice(span.charStart, span.charEnd) }));
}

/** What the search index stores for a chunk: the synopsis lets a passage be found by what its chapter is about. */
export function buildChunkIndexText(chunkText: string, synopsis?: string): string {
  const summary = synopsis?.trim();
  return summary ? `[梗概：${summary}]\n${chunkText}` : chunkText;
}

/** The numbered paragraphs between one scene break and the next. The breaks themselves have no number. */
function paragraphStretches(text: string): Span[][] {
  let stretch: Span[] = [];
  const stretches = [stretch];
  let number = 0;
  for (const { start, end, lineCount } of scanParagraphBlocks(text)) {
    if (lineCount === 1 && isThematicBreak(text.slice(start, end))) {
      stretch = [];
      stretches.push(stretch);
    } else {
      stretch.push({ paraStart: number, paraEnd: number + 1, charStart: start, charEnd: end });
      number++;
    }
  }
  return stretches;
}

function chunkStretch(text: string, paragraphs: readonly Span[]): Span[] {
  const chunks = gather(paragraphs, (paragraph) =>
    gather(sentencesOf(text, paragraph), (sentence) => cutAnywhere(text, sentence)),
  );
  const last = chunks.at(-1);
  const previous = chunks.at(-2);
  if (!last || !previous || lengthOf(last) >= CHUNK_FLOOR_CHARS) return chunks;
  return [...chunks.slice(0, -2), joined(previous, last)];
}

/** Joins neighbouring pieces into chunks. A piece too long for any chunk is divided into chunks of its own. */
function gather(pieces: readonly Span[], divide: (piece: Span) => Span[]): Span[] {
  const chunks: Span[] = [];
  let open: Span | undefined;
  const close = () => {
    if (open) chunks.push(open);
    open = undefined;
  };
  for (const piece of pieces) {
    if (lengthOf(piece) > CHUNK_MAX_CHARS) {
      close();
      for (const chunk of divide(piece)) chunks.push(chunk);
      continue;
    }
    if (open && piece.charEnd - open.charStart > CHUNK_MAX_CHARS) close();
    open = open ? joined(open, piece) : piece;
    if (lengthOf(open) >= CHUNK_TARGET_CHARS) close();
  }
  close();
  return chunks;
}

function sentencesOf(text: string, paragraph: Span): Span[] {
  const prose = text.slice(paragraph.charStart, paragraph.charEnd);
  const sentences: Span[] = [];
  let start = 0;
  const add = (end: number) =>
    sentences.push({ ...paragraph, charStart: paragraph.charStart + start, charEnd: paragraph.charStart + end });
  for (const { 0: enderWithBlanks, 1: enders = "", index } of prose.matchAll(SENTENCE_ENDERS)) {
    const end = index + enders.length;
    if (!endsSentence(prose, end)) continue;
    add(end);
    start = index + enderWithBlanks.length;
  }
  if (start < prose.length) add(prose.length);
  return sentences;
}

/** 「你好。」他说。 is one sentence: after a closing quote the narration goes on, unless somebody else begins to speak. */
function endsSentence(prose: string, end: number): boolean {
  if (end === prose.length || !"」』".includes(prose.charAt(end - 1))) return true;
  return "「『".includes(prose.charAt(end));
}

function cutAnywhere(text: string, sentence: Span): Span[] {
  const pieces: Span[] = [];
  for (let start = sentence.charStart; start < sentence.charEnd; ) {
    const farthest = start + CHUNK_MAX_CHARS;
    const end = farthest < sentence.charEnd ? characterBoundary(text, farthest) : sentence.charEnd;
    pieces.push({ ...sentence, charStart: start, charEnd: end, degenerate: true });
    start = end;
  }
  return pieces;
}

function joined(first: Span, last: Span): Span {
  return { ...first, ...(last.degenerate && { degenerate: true }), paraEnd: last.paraEnd, charEnd: last.charEnd };
}

function lengthOf({ charStart, charEnd }: Span): number {
  return charEnd - charStart;
}
