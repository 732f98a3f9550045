/*
 * Turns the stored results on a chapter into the Chinese text that prompts are built from. Facts,
 * labels and findings each have a renderer, and all of them write places through the same
 * paragraph references, so that "P7" means the same paragraph in every block. Ranges come in with
 * an exclusive end and are shown with the last paragraph included. An empty list gives no line,
 * while a block with nothing at all gets a sentence that says so.
 */
import {
  DECON_DIMENSIONS,
  type DeconChapterLabels,
  type DeconFacts,
  type DeconFindings,
  type ParagraphRange,
} from "@tessary/shared-contracts";

// What is known of a chapter, as the questions about it show it.

/** With the last paragraph included: "P7", or "P7-P9". */
export const paraRefOfSpan = ({ paraStart, paraEnd }: ParagraphRange): string =>
  paraEnd - paraStart <= 1 ? `P${paraStart}` : `P${paraStart}-P${paraEnd - 1}`;

/**
 * For ranges that name their ends differently; the end is exclusive here too, so 7 to 10 reads
 * "P7-P9" and 7 to 8 reads "P7".
 */
export const paraRefOfRange = ({ start, end }: { start: number; end: number }): string =>
  paraRefOfSpan({ paraStart: start, paraEnd: end });

/** No line for what there is none of. */
const listLine = (name: string, items: readonly string[], separator = "、"): string[] =>
  items.length > 0 ? [`${name}：${items.join(separator)}`] : [];

/**
 * The synopsis line is always there; the others vanish when their list is empty.
 */
export function renderDeconFactsForPrompt({ synopsis, events, foreshadowPlanted, infoGap }: DeconFacts): string {
  const happened = events.map(
    ({ what, kernel, span }) => `${what}（${paraRefOfSpan(span)}${kernel ? "，核心事件" : ""}）`,
  );
  return [
    `概要：${synopsis}`,
    ...listLine("事件", happened, "；"),
    ...listLine(
      "伏笔埋点",
      foreshadowPlanted.map(({ hint, span }) => `${hint}（${paraRefOfSpan(span)}）`),
    ),
    ...listLine("信息差标注", infoGap.map(typeAndPlace)),
  ].join("\n");
}

const typeAndPlace = ({ type, span }: { type: string; span: ParagraphRange }): string =>
  `${type}（${paraRefOfSpan(span)}）`;

/**
 * Undefined means that the chapter has no label record, which reads differently from a record
 * without entries.
 */
export function renderDeconLabelsForPrompt(labels: DeconChapterLabels | undefined): string {
  if (!labels) return "（无打标记录。）";
  const lines = [
    ...listLine("钩子", labels.hooks.map(typeAndPlace)),
    ...listLine("转折", labels.transitions.map(typeAndPlace)),
    ...listLine(
      "情绪拍",
      labels.emotionalBeats.map(({ beat, span }) => typeAndPlace({ type: beat, span })),
    ),
    ...listLine("章主导相位", labels.plotPhase === null ? [] : [labels.plotPhase]),
    ...listLine("爽点段", labels.highlightSpans.map(paraRefOfSpan)),
    ...listLine("设定说明段", labels.expositionSpans.map(paraRefOfSpan)),
  ];
  // With every list empty and no phase, the join gives an empty string, which falls through to the
  // placeholder.
  return lines.join("\n") || "（本章无打标条目。）";
}

export interface FindingsOfPass {
  /**
   * Has the form "p4:" plus the id of a dimension, which the renderer matches to find a heading.
   */
  pass: string;
  findings: DeconFindings;
}

export function renderDeconFindingsForPrompt(entries: readonly FindingsOfPass[]): string {
  if (entries.length === 0) return "（本章无手艺层发现——本会话未选手艺维，或所选维无章级面。）";
  return entries
    .map(({ pass, findings: { findings, synthesis } }) => {
      // A pass that matches no dimension is headed by its own raw name.
      const dimension = DECON_DIMENSIONS.find(({ id }) => `p4:${id}` === pass)?.label ?? pass;
      const lines = findings.flatMap(({ insight, elaboration, evidence }) => {
        const places = evidence.map(({ paraRange, quote }) => `${paraRefOfRange(paraRange)}「${quote}」`);
        return [`- ${insight}`, `  证据：${places.join("；")}`, `  ${elaboration}`];
      });
      // A synthesis of nothing but white space gets no summary line.
      const summary = synthesis.trim();
      return [`【${dimension}】`, ...(summary ? [`小结：${summary}`] : []), ...lines].join("\n");
    })
    .join("\n\n");
}
