import { finalize, type SubtitleCue, type SubtitleParse } from "./subtitle-cues";
import { appendText, normalizeContent, readTime } from "./subtitle-text";

const SRT_TIMING = /^(\d{1,3}:\d{1,2}:\d{1,2}[.,]\d{1,3})\s*-->\s*(\d{1,3}:\d{1,2}:\d{1,2}[.,]\d{1,3})/;
const VTT_TIMING = /^((?:\d{1,3}:)?\d{1,2}:\d{1,2}[.,]\d{1,3})\s*-->\s*((?:\d{1,3}:)?\d{1,2}:\d{1,2}[.,]\d{1,3})/;
/** Italics, classes and voices, and the times at which single words light up. */
const VTT_TAG = /<(?:\/?[A-Za-z]|\d{2,3}:)[^>]*>/g;
/** Colours and italics, and the place on the screen as SubStation writes it. */
const SRT_TAG = /<\/?(?:[bius]|font)(?: [^<>]*)?>|\{\\[^{}]*\}/gi;
/** A shorter cue only moves the lines of the one before. */
const MOVING_CUE_MAX_MS = 100;

/** SubRip: numbered blocks of a timing line and text. */
export function parseSrt(content: string): SubtitleParse {
  return readBlocks(splitBlocks(content), SRT_TIMING, (line) => withoutEntities(line.replace(SRT_TAG, "")));
}

/** WebVTT: the same with a header, asides that are not spoken, and tags in the text. */
export function parseVtt(content: string): SubtitleParse {
  const spoken = splitBlocks(content).filter(
    (block, index) => !isAside(block) && !(index === 0 && isBareHeader(block)),
  );
  return readBlocks(spoken, VTT_TIMING, plainVttText);
}

function isAside([firstLine = ""]: readonly string[]): boolean {
  return /^(?:NOTE|STYLE|REGION)\b/.test(firstLine);
}

/** Some files begin their first cue right under the header, without a blank line. */
function isBareHeader(block: readonly string[]): boolean {
  return block[0]?.startsWith("WEBVTT") === true && !block.some((line) => VTT_TIMING.test(line));
}

function splitBlocks(content: string): string[][] {
  const blocks: string[][] = [[]];
  let hasTiming = false;
  for (const line of normalizeContent(content).split("\n")) {
    const isTiming = VTT_TIMING.test(line);
    // Some files have no empty lines between their blocks.
    if (isTiming && hasTiming) blocks.push(takeNumber(blocks.at(-1)));
    if (line.trim() !== "") blocks.at(-1)?.push(line);
    else if (blocks.at(-1)?.length) blocks.push([]);
    hasTiming = isTiming || (hasTiming && line.trim() !== "");
  }
  return blocks.filter((block) => block.length > 0);
}

/** The last line of a block, where it is the number of the next one. */
const takeNumber = (block: string[] = []): string[] => (/^\s*\d+\s*$/.test(block.at(-1) ?? "") ? block.splice(-1) : []);

function readBlocks(blocks: readonly string[][], timing: RegExp, plainText: (line: string) => string): SubtitleParse {
  const cues: SubtitleCue[] = [];
  let skipped = 0;
  let shown = { lastLine: "", endMs: 0 };
  for (const block of blocks) {
    const timingAt = block.findIndex((line) => timing.test(line));
    const [, start, end] = timing.exec(block[timingAt] ?? "") ?? [];
    if (start === undefined || end === undefined) {
      skipped++;
      continue;
    }
    const [startMs, endMs] = [readTime(start), readTime(end)];
    const lines = block.slice(timingAt + 1).flatMap((line) => plainText(line).trim() || []);
    // Captions that a machine writes while somebody speaks move up line by line.
    const isMoving = lines.length > 1 || endMs - startMs < MOVING_CUE_MAX_MS;
    const isRepeated = isMoving && lines[0] === shown.lastLine && startMs - shown.endMs < MOVING_CUE_MAX_MS;
    shown = { lastLine: lines.at(-1) ?? "", endMs };
    const text = mergeLines(isRepeated ? lines.slice(1) : lines);
    if (text) cues.push({ startMs, endMs, text });
  }
  return finalize(cues, skipped > 0 ? [`跳过 ${skipped} 个无有效时间码的块`] : []);
}

function mergeLines(lines: readonly string[]): string {
  const pieces: string[] = [];
  for (const line of lines) appendText(pieces, line);
  return pieces.join("");
}

function plainVttText(line: string): string {
  // Behind the last ">" no tag can end, and looking for one from every "<" there would take forever on a damaged line.
  const tagsEnd = line.lastIndexOf(">") + 1;
  return withoutEntities(line.slice(0, tagsEnd).replace(VTT_TAG, "") + line.slice(tagsEnd));
}

function withoutEntities(text: string): string {
  return text
    .replaceAll("&lt;", "<")
    .replaceAll("&gt;", ">")
    .replaceAll("&nbsp;", " ")
    .replace(/&(?:lrm|rlm);/g, "")
    .replaceAll("&amp;", "&");
}
