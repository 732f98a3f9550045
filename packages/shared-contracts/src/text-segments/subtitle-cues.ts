import { appendText } from "./subtitle-text";

/** What is said between two moments, in whole milliseconds from the start of the film. */
export interface SubtitleCue {
  startMs: number;
  endMs: number;
  text: string;
  /** The layer, for formats that show several texts at once. */
  track?: number;
}

export interface SubtitleParse {
  cues: SubtitleCue[];
  /** What had to be skipped, in words for the author. */
  notes: string[];
}

export interface SubtitleParagraph {
  text: string;
  startMs: number;
  endMs: number;
}

/** A longer pause in the speech begins a new paragraph. */
export const SUBTITLE_PARAGRAPH_GAP_MS = 1500;
export const EMPTY_NOTE = "未解析出任何字幕文本";

/** Turns cues into prose: what is spoken without a pause between belongs together. */
export function joinSubtitleCues(
  cues: readonly SubtitleCue[],
  { gapMs = SUBTITLE_PARAGRAPH_GAP_MS }: { gapMs?: number } = {},
): SubtitleParagraph[] {
  const paragraphs: { pieces: string[]; startMs: number; endMs: number }[] = [];
  for (const { startMs, endMs, text } of cues.toSorted((a, b) => a.startMs - b.startMs)) {
    if (text === "") continue;
    const open = paragraphs.at(-1);
    if (open && startMs - open.endMs <= gapMs) {
      appendText(open.pieces, text);
      open.endMs = Math.max(open.endMs, endMs);
    } else {
      paragraphs.push({ pieces: [text], startMs, endMs });
    }
  }
  return paragraphs.map(({ pieces, startMs, endMs }) => ({ text: pieces.join(""), startMs, endMs }));
}

/** A file without any speech is not an error, but the author has to hear of it. */
export function finalize(cues: SubtitleCue[], notes: string[]): SubtitleParse {
  return { cues, notes: cues.length === 0 ? [...notes, EMPTY_NOTE] : notes };
}
