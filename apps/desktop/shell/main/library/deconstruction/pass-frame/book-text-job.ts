import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import {
  batchesOf,
  buildChapterHeadings,
  type ChapterHeading,
  type CharacterRange,
  chapterShortLabel,
  isTextLine,
  type Material,
  normalizeMaterialText,
  type ParagraphBlock,
  splitParagraphBlocks,
} from "@tessary/shared-contracts";
import { contentHashOf } from "../../../ground/content-hash";
import { type SharedText, shareText } from "../../../ground/text-thread/shared-text";
import type { TextJob } from "../../../ground/text-thread/text-job";
import { chaptersOfText } from "../../materials/chapters-of-text";
import { derivedHashJob } from "../jobs/derived-hash-job";

export interface BookFile {
  bytes: Uint8Array;
  /** As they are known. */
  chapters: Material["chapters"];
}

/** The text comes first, then its paragraphs in portions, then its chapters. */
export interface BookTextPart {
  text?: { shared: SharedText; hash: string };
  blocks?: ParagraphBlock[];
  chapters?: Material["chapters"];
  headings?: ChapterHeading[];
}

/** Tens of thousands at once would keep the window waiting while they arrive. */
const PARAGRAPHS_TOGETHER = 5000;

/** Of a text that was corrected just now: the register only learns of its chapters once its passages are indexed. */
const chaptersIn = (derived: string, { chapters }: BookFile) => chaptersOfText(derived)?.chapters ?? chapters;

/**
 * In copies made earlier the title of a volume or a line of the contents may be a chapter. Jobs count by it, so that it keeps
 * its place, but it has no paragraphs.
 */
function withoutBareHeadings<Chapter extends CharacterRange>(derived: string, chapter: Chapter): Chapter {
  const { charStart, charEnd } = chapter;
  const hasText = derived
    .slice(charStart, charEnd)
    .split("\n")
    .some((line) => isTextLine(line.trim()));
  return hasText ? chapter : { ...chapter, charEnd: charStart };
}

export const bookTextJob: TextJob<BookFile, BookTextPart> = {
  name: "text of a novel to take apart",
  *answers(file) {
    const derived = normalizeMaterialText(decodeFileToUtf8(file.bytes));
    yield { text: { shared: shareText(derived), hash: contentHashOf(derived) } };
    for (const blocks of batchesOf(splitParagraphBlocks(derived), PARAGRAPHS_TOGETHER)) yield { blocks };
    const chapters = chaptersIn(derived, file);
    const headings = [...buildChapterHeadings(derived, chapters).values()];
    yield { chapters: chapters.map((chapter) => withoutBareHeadings(derived, chapter)), headings };
  },
};

export const chapterLabelsJob: TextJob<BookFile, Record<string, string>> = {
  name: "chapter labels of a novel",
  *answers(file) {
    const derived = normalizeMaterialText(decodeFileToUtf8(file.bytes));
    const chapters = chaptersIn(derived, file);
    const headings = buildChapterHeadings(derived, chapters);
    yield Object.fromEntries(chapters.map(({ index }) => [index, chapterShortLabel(headings.get(index), index)]));
  },
};

export const deconstructionTextJobs = [bookTextJob, chapterLabelsJob, derivedHashJob];
