/*
 * Chooses the chapters a dimension reads and builds the question about one of them. The prompt
 * holds the chapter's full text with numbered paragraphs, then the facts and labels of earlier
 * passes as reading aids, and last the range that may be cited. That range is also returned as the
 * only window, so the answer can be checked against the text shown.
 */
import {
  citableParagraphs,
  type DeconChapterLabels,
  type DeconFacts,
  deconChaptersRead,
  markedParagraphs,
  type ParagraphRange,
} from "@tessary/shared-contracts";
import type { Book } from "../pass-frame/open-pass";
import type { CitationWindow, FindingsQuestion } from "./findings-reply";

/** The chapters that a dimension reads. */
export const deconP4ChapterUnits = (dimensionId: string, chapterCount: number): number[] => [
  ...Array(Math.max(0, deconChaptersRead(dimensionId, chapterCount))).keys(),
];

export interface ChapterToStudy {
  book: Pick<Book, "derived" | "blocks">;
  /**
   * Serves three times: for the marked text, for the line on what may be cited and for the
   * returned window. The three must agree, or correct citations would be refused.
   */
  shown: CitationWindow;
  /** Undefined when the passes before have found nothing. */
  facts: DeconFacts | undefined;
  labels: DeconChapterLabels | undefined;
}

export function buildDeconP4ChapterUserPrompt({ book, shown, facts, labels }: ChapterToStudy): FindingsQuestion {
  // Labels can exist and still give no line. The heading is left out then, whereas facts always
  // give at least the synopsis.
  const labelled = labels ? labelLines(labels) : [];
  const lines = [
    "【本章正文（每段开头用【P段落号】标记；段落号是全文档全局编号）】",
    markedParagraphs(book.derived, book.blocks, shown),
    ...(facts ? ["", "【本章事实（前面的步骤提取好的标注，用来解读，不重做）】", ...factLines(facts)] : []),
    ...(labelled.length > 0 ? ["", "【本章标签（前面的步骤打好的标注，用来解读，不重做）】", ...labelled] : []),
    "",
    citableParagraphs(shown),
  ];
  return { prompt: lines.join("\n"), windows: [shown] };
}

const factLines = ({ synopsis, events, foreshadowPlanted, infoGap }: DeconFacts): string[] => [
  `- 章概要：${synopsis}`,
  ...events.map(({ what, kernel, span }) => `- 事件：${what}${kernel ? "〔核心事件〕" : ""}${inBrackets(span)}`),
  ...foreshadowPlanted.map(({ hint, span }) => `- 伏笔埋点：${hint}${inBrackets(span)}`),
  ...infoGap.map(({ type, span }) => `- 信息差标注：${type}${inBrackets(span)}`),
];

const labelLines = (labels: DeconChapterLabels): string[] => [
  ...labels.hooks.map(({ type, span }) => `- 钩子：${type}${inBrackets(span)}`),
  ...labels.transitions.map(({ type, span }) => `- 转折：${type}${inBrackets(span)}`),
  ...labels.emotionalBeats.map(({ beat, span }) => `- 情绪拍：${beat}${inBrackets(span)}`),
  ...(labels.plotPhase === null ? [] : [`- 本章主导相位：${labels.plotPhase}`]),
  ...labels.highlightSpans.map((span) => `- 爽点段：${paragraphsOf(span)}`),
  ...labels.expositionSpans.map((span) => `- 设定说明段：${paragraphsOf(span)}`),
];

/** Shown with the last paragraph included, unlike the ranges of the replies. */
const paragraphsOf = ({ paraStart, paraEnd }: ParagraphRange): string => `段落 P${paraStart}–P${paraEnd - 1}`;
/**
 * A span with `paraStart` 4 and `paraEnd` 6 reads （段落 P4–P5）.
 */
const inBrackets = (span: ParagraphRange): string => `（${paragraphsOf(span)}）`;
