import { finalize, type SubtitleCue, type SubtitleParse } from "./subtitle-cues";
import { appendText, normalizeContent, readTime } from "./subtitle-text";

const SRT_TIMING = /^(\d{1,3}:\d{1,2}:\d{1,2}[.,]\d{1,3})\s*-->\s*(\d{1,3}:\d{1,2}:\d{1,2}[.,]\d{1,3})/;
const VTT_TIMING = /^((?:\d{1,3}:)?\d{1,2}:\d{1,2}[.,]\d{1,3})\s*-->\s*((?:\d{1,3}:)?\d{1,2}:\d{1,2}[.,]\d{1,3})/;
/** Italics, classes and voices, and the times at which single words light up. */
const VTT_TAG = /<(?:\/?[A-Za-z]|\d{2,3}:)[^>]*>/g;

/** SubRip: numbered blocks of a timing line and text. */
export function parseSrt(content: string): SubtitleParse {
  return readBlocks(splitBlocks(content), SRT_TIMING, (line) => line);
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
  for (const line of normalizeContent(content).split("\n")) {
    if (line.trim() !== "") blocks.at(-1)?.push(line);
    else if (blocks.at(-1)?.length) blocks.push([]);
  }
  return blocks.filter((block) => block.length > 0);
}

function readBlocks(blocks: readonly string[][], timing: RegExp, plainText: (line: string) => string): SubtitleParse {
  const cues: SubtitleCue[] = [];
  let skipped = 0;
  for (const block of blocks) {
    const timingAt = block.findIndex((line) => timing.test(line));
    const [, start, end] = timing.exec(block[timingAt] ?? "") ?? [];
    if (start === undefined || end === undefined) {
      skipped++;
      continue;
    }
    const text = mergeLines(block.slice(timingAt + 1).map(plainText));
    if (text) cues.push({ startMs: readTime(start), endMs: readTime(end), text });
  }
  return finalize(cues, skipped > 0 ? [`跳过 ${skipped} 个无有效时间码的块`] : []);
}

function mergeLines(lines: readonly string[]): string {
  const pieces: string[] = [];
  for (const line of lines) {
    const text = line.trim();
    if (text) appendText(pieces, text);
  }
  return pieces.join("");
}

function plainVttText(line: string): string {
  // Behind the last ">" no tag can end, and looking for one from every "<" there would take forever on a damaged line.
  const tagsEnd = line.lastIndexOf(">") + 1;
  return (line.slice(0, tagsEnd).replace(VTT_TAG, "") + line.slice(tagsEnd))
    .replaceAll("&lt;", "<")
    .replaceAll("&gt;", ">")
    .replaceAll("&nbsp;", " ")
    .replace(/&(?:lrm|rlm);/g, "")
    .replaceAll("&amp;", "&");
}
