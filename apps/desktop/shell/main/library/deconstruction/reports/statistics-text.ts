/*
 * Lays out the counted statistics of a book as prompt text: first the figures for the whole book,
 * then one line for each arc. The small formatters below decide how numbers, distributions and
 * counts by type read, so that the same kind of figure looks alike in both parts. The headings
 * serve only to name the chapters that an arc spans.
 */
import type { ChapterHeading, DeconDistribution, DeconStatsPayload } from "@tessary/shared-contracts";
import { chapterRangeLabel } from "@tessary/shared-contracts";

/** What was counted in a book, as the questions about the whole book show it. */
export function renderDeconStatsForPrompt(
  { book, arcs }: DeconStatsPayload,
  headings: ReadonlyMap<number, ChapterHeading>,
): string {
  const highlights = [
    `${book.highlightCount} 处`,
    `字数分布 ${fmtDist(book.highlightChars)}`,
    `相邻间隔（章距）${fmtDist(book.highlightIntervalChapters)}`,
  ];
  // The heading for arcs appears only when there are some, so the text does not end on an empty
  // section.
  return [
    "【全书统计（程序逐章数出来的；报告里的数字以这里为准）】",
    `章字数分布：${fmtDist(book.chapterChars)}`,
    `爽点段：${highlights.join("｜")}`,
    `钩子计数：${fmtCounts(book.hooksByType)}`,
    `转折计数：${fmtCounts(book.transitionsByType)}`,
    `情绪拍分布：${fmtCounts(book.emotionalBeatsByType)}`,
    `信息差标注计数：${fmtCounts(book.infoGapByType)}`,
    `伏笔埋点：${book.foreshadowPlantedCount} 处（每万字 ${fmtNum(book.foreshadowDensityPer10k)} 处）`,
    `设定说明段字数分布：${fmtDist(book.expositionChars)}`,
    `铺垫-高潮跨度（钩子到其后首个核心事件的章距）：${fmtDist(book.hookToKernelChapterSpan)}`,
    ...(arcs.length > 0 ? ["弧级统计："] : []),
    ...arcs.map((arc) => {
      const counts = [
        `钩子 ${arc.hookCount}`,
        `转折 ${arc.transitionCount}`,
        `爽点 ${arc.highlightCount}`,
        `情绪拍 ${arc.emotionalBeatCount}`,
        `信息差 ${arc.infoGapCount}`,
        `伏笔 ${arc.foreshadowPlantedCount}`,
        `相位 ${fmtCounts(arc.plotPhaseCounts)}`,
      ];
      return `- 弧 ${arc.index}（${chapterRangeLabel(headings, arc.fromChapter, arc.toChapter)}）：${counts.join("｜")}`;
    }),
  ].join("\n");
}

/**
 * Whole numbers stay as they are and others get one decimal: 12 reads "12", 12.34 reads "12.3",
 * and 2.96 reads "3.0".
 */
export const fmtNum = (value: number): string => (Number.isInteger(value) ? String(value) : value.toFixed(1));

export function fmtDist({ count, avg, min, max, sigma }: DeconDistribution): string {
  // Without samples the average and the extremes say nothing, so none of them is shown.
  if (count === 0) return "无";
  return `${count} 处｜均值 ${fmtNum(avg)}｜最小 ${fmtNum(min)}｜最大 ${fmtNum(max)}｜σ ${fmtNum(sigma)}`;
}

export function fmtCounts(counts: Readonly<Record<string, number>>): string {
  // Types that were not found are left out: counts of 2 and 0 give one entry, and counts that are
  // all 0 give "无".
  const found = Object.entries(counts).filter(([, count]) => count > 0);
  return found.map(([type, count]) => `${type}×${count}`).join("、") || "无";
}
