/*
 * Turns finished style statistics into a Chinese Markdown block, a quoted remark and a list with
 * one line per topic. It measures nothing itself; it only formats, and works counts back from
 * ratios.
 */
import type { StyleStats, StyleStatsBucket } from "./style-records";

/** The statistics as they stand in the style card and in the prompt of the style analysis. */
export function renderStyleStatsBlock(stats: StyleStats): string {
  const { totalChars, clause, paragraph, dialogueLineRatio, punctuationPerKilo: marks, topBigrams } = stats;
  // The statistics hold only the ratio; rounding clears the floating-point error of the product.
  const singleSentences = Math.round(paragraph.singleSentenceRatio * paragraph.count);
  // Lines and paragraphs are the same unit here, so the paragraph count is the total.
  const dialogueLines = Math.round(dialogueLineRatio * paragraph.count);
  const bigrams = topBigrams.map(({ text, count }) => `${text}（${count}）`).join("｜");
  return [
    "> 本节由代码对提交原文机械统计（分句按 。，！？；……切；每非空行一段）。第②节是 V2 统计指纹的升级插槽。",
    `- 字数（非空白字符）：${totalChars}`,
    `- 分句：${clause.count} 句｜句长：中位 ${clause.medianLength} 字 / 平均 ${clause.meanLength} 字 / 区间 ${clause.minLength}-${clause.maxLength} 字`,
    `- 句长分布：${histogramLine(clause.histogram)}`,
    `- 段落：${paragraph.count} 段｜平均段长 ${paragraph.meanLength} 字｜单句成段 ${percent(paragraph.singleSentenceRatio)}（${singleSentences} 段）`,
    `- 段长分布：${histogramLine(paragraph.histogram)}`,
    `- 对话行占比（行首引号「『"' 判定）：${percent(dialogueLineRatio)}（${dialogueLines}/${paragraph.count} 行）`,
    `- 标点密度（每千字）：叹号 ${marks.exclamation}｜问号 ${marks.question}｜省略号 ${marks.ellipsis}｜破折号 ${marks.dash}`,
    `- 高频二字组合（近似实词，2-gram 简易聚合）：${bigrams || "（无——样本过短或全被停用词过滤）"}`,
  ].join("\n");
}

/** 0.1234 is "12.3%", 1 is "100%". */
export function percent(ratio: number): string {
  // Rounds to a tenth of a percent: 0.0004 becomes "0%".
  return `${Math.round(ratio * 1000) / 10}%`;
}

/**
 * A bucket "1-5" with count 3 and ratio 0.25 reads "1-5 25%（3）".
 */
function histogramLine(buckets: readonly StyleStatsBucket[]): string {
  return buckets.map(({ label, count, ratio }) => `${label} ${percent(ratio)}（${count}）`).join("｜");
}
