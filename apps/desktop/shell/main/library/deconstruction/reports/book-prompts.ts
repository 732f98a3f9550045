/*
 * Turns a book and what was found out about it into the Chinese user prompts of the book reading.
 * `bookBlocks` first renders info, chapter table, arcs and statistics to plain strings; the three
 * builders then pick and order those strings, so a caller can measure a block before it decides
 * how to ask. The prompt for a whole book carries all of them, the one for a group swaps in its
 * own arcs and has no questionnaires, and the one for the synthesis puts the drafts in place of
 * the arcs. Nothing here keeps state or reads from storage.
 */
import { chapterRangeLabel, type DeconArc, type DeconStatsPayload } from "@tessary/shared-contracts";
import type { Book } from "../pass-frame/open-pass";
import { buildDeconP4BookQuestionnaire } from "../questionnaires/book-questions";
import { renderDeconStatsForPrompt } from "./statistics-text";

/** Asked of every book, whatever dimensions its job has. */
const DECON_P5_BOOK_QUESTIONNAIRE_DIMS = ["huoke", "jiegou", "shijieguan"];
const CHARS_SHOWN_IN_TEN_THOUSANDS = 10_000;

export type BookToRead = Pick<Book, "headings" | "fullLabel"> & {
  material: Pick<Book["material"], "name" | "quality" | "chapters">;
};

export interface BookFindings {
  /** By chapter. */
  synopses: ReadonlyMap<number, string>;
  arcs: readonly DeconArc[];
  /** Undefined when nothing was counted. */
  statistics: DeconStatsPayload | undefined;
}

/** The parts of which the questions about a whole book are made. */
export interface BookBlocks {
  info: string;
  chapterTable: string;
  /** One for each arc. */
  arcs: readonly string[];
  statistics: string | undefined;
}

export function bookBlocks(book: BookToRead, { synopses, arcs, statistics }: BookFindings): BookBlocks {
  return {
    info: bookMaterialInfoLines(book.material).join("\n"),
    chapterTable: renderDeconChapterHeadingTable(book),
    arcs: arcs.map((arc) => renderDeconArcSynopsisBlock(arc, synopses, book)),
    statistics: statistics && renderDeconStatsForPrompt(statistics, book.headings),
  };
}

export function buildDeconBookReadingUserPrompt({ info, chapterTable, arcs, statistics }: BookBlocks): string {
  const heading = "【剧情段概要（两级概要：各章的概要，按剧情段归在一起；「弧」就是一个剧情段）】";
  // With no arcs the heading goes too, so that the prompt has no title with nothing under it.
  const synopses = arcs.length > 0 ? [heading, ...arcs].join("\n") : undefined;
  return paragraphs(info, chapterTable, synopses, statistics, bookQuestionnaire());
}

/** `arcs` are those of the group alone. */
export function buildDeconBookGroupUserPrompt(
  { info, chapterTable, arcs, statistics }: BookBlocks,
  { number, count }: { number: number; count: number },
): string {
  const note = `分组说明：全书太长，按剧情段分成 ${count} 组分析。这是第 ${number} 组，只包含下面给出的剧情段。跟别组可能对不上的结论照实写明分歧，不要抹平。`;
  const heading = `【第 ${number} 组的剧情段概要（各章的概要，按剧情段归在一起；「弧」就是一个剧情段）】`;
  // The note is joined by a single line break and so stays in the paragraph of the material info.
  return paragraphs(`${info}\n${note}`, chapterTable, [heading, ...arcs].join("\n"), statistics);
}

export function buildDeconBookSynthesisUserPrompt(
  { info, chapterTable, statistics }: Omit<BookBlocks, "arcs">,
  drafts: readonly string[],
): string {
  const heading =
    "【分组草稿（全书太长，按剧情段分组分析，每组一份草稿；各组说法不一的，写明分歧；数字照上面的统计写；引用章节沿用草稿和对照表里真实的章标，不要按位置推算编号）】";
  // Numbered from 1 in the order given, which has to be the order of the groups.
  const shown = drafts.map((draft, at) => `### 第 ${at + 1} 组草稿\n${draft}`);
  return paragraphs(info, chapterTable, statistics, paragraphs(heading, ...shown), bookQuestionnaire());
}

/**
 * Drops undefined parts alone. An empty string would stay and leave a wider gap.
 */
const paragraphs = (...parts: (string | undefined)[]): string =>
  parts.filter((part) => part !== undefined).join("\n\n");

export function bookMaterialInfoLines({ name, quality, chapters }: BookToRead["material"]): string[] {
  const { charCount } = quality;
  const tenThousands = (charCount / CHARS_SHOWN_IN_TEN_THOUSANDS).toFixed(1);
  // 98 gives "98 字", 10,000 gives "约 1.0 万字" and 123,456 gives "约 12.3 万字".
  const size = charCount >= CHARS_SHOWN_IN_TEN_THOUSANDS ? `约 ${tenThousands} 万字` : `${charCount} 字`;
  return ["【材料信息】", `书名：${name}`, `规模：共 ${chapters.length} 章 / ${size}`];
}

export const renderDeconChapterHeadingTable = ({ material, fullLabel }: BookToRead): string =>
  [
    "【章节章标对照表（提到哪一章，就从这里逐字照抄；不要按材料里的位置推算第几章）】",
    ...material.chapters.map(({ index }) => `- ${fullLabel(index)}`),
  ].join("\n");

export function renderDeconArcSynopsisBlock(
  { index, title, fromChapter, toChapter, chapterCount }: DeconArc,
  synopses: BookFindings["synopses"],
  { headings, fullLabel }: Pick<BookToRead, "headings" | "fullLabel">,
): string {
  const range = chapterRangeLabel(headings, fromChapter, toChapter);
  const lines = [`【弧 ${index}｜${range}｜${chapterCount} 章${title === null ? "" : `｜${title}`}】`];
  // Both ends belong to the arc. A chapter without a synopsis gets no line, though the header
  // still counts it: four chapters with three synopses give "4 章" and three lines.
  for (let chapter = fromChapter; chapter <= toChapter; chapter++) {
    const synopsis = synopses.get(chapter);
    if (synopsis !== undefined) lines.push(`- ${fullLabel(chapter)}：${synopsis}`);
  }
  return lines.join("\n");
}

const bookQuestionnaire = (): string =>
  paragraphs(
    "【书级问题单（问的是全书；答案写进报告里对得上的小节）】",
    ...DECON_P5_BOOK_QUESTIONNAIRE_DIMS.map(buildDeconP4BookQuestionnaire),
  );
