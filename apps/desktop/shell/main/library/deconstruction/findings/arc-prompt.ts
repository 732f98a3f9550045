/*
 * Turns one arc of a novel into the questions put to the model, each with the paragraph ranges
 * that its answer may cite. Every chapter of the arc becomes a block of text with short
 * quotations, and the blocks are split into groups by their length. Statistics, the appearance
 * table and the like scenes are worked out for the whole arc and repeated in each group's
 * question. The citation windows belong to the group alone, so they match the quotations which
 * that question shows.
 */
import {
  bigrams,
  cutText,
  type DeconArc,
  type DeconFacts,
  type DeconSpan,
  type DeconStatsPayload,
  joinChapterShortLabels,
  stripChapterMarkerLines,
} from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import { splitDeconArcGroups } from "../pass-frame/arc-groups";
import type { Book } from "../pass-frame/open-pass";
import { type AppearanceTable, buildDeconP4Appearances, castOf, type NameSpans } from "./appearances";
import type { CitationWindow, FindingsQuestion } from "./findings-reply";
import { clusterDeconSameScenes, type LikeScenes } from "./like-scenes";

/**
 * Measures the chapter blocks alone. The heading, statistics, appearance table and like scenes
 * come on top, so a finished prompt can be longer.
 */
const DECON_P4_ARC_INPUT_CHAR_LIMIT = 80_000;
const DECON_P4_ARC_QUOTE_CHAR_CAP = 80;
/** A longer paragraph of several lines is a chapter without blank lines. */
const PARAGRAPH_CHARS = 600;

export type ArcStatistics = DeconStatsPayload["arcs"][number];
type LabelOf = (chapterIndex: number) => string;

export interface ArcToStudy {
  dimensionId: string;
  arc: DeconArc;
  /** Undefined when nothing was counted. */
  arcStat: ArcStatistics | undefined;
  /**
   * By chapter index. A chapter without an entry still gets a block, which says that there is no
   * synopsis.
   */
  facts: ReadonlyMap<number, DeconFacts>;
  nameSpans: NameSpans;
  book: Pick<Book, "derived" | "material" | "shortLabel" | "fullLabel">;
}

/** The questions about one arc: several when it is too long for one, none when it has no chapter. */
export async function buildDeconP4ArcPrompts(study: ArcToStudy): Promise<FindingsQuestion[]> {
  const { dimensionId, arc, arcStat, facts, nameSpans, book } = study;
  const { derived, shortLabel, fullLabel } = book;
  // Both ends belong to the arc: from 2 to 4 takes chapters 2, 3 and 4. An arc that lies beyond
  // the book's last chapter matches none.
  const chapters = book.material.chapters
    .filter(({ index }) => index >= arc.fromChapter && index <= arc.toChapter)
    .map(({ index }) => ({ index, facts: facts.get(index) }));
  const blocks = await mapInTurns(chapters, (chapter) => buildDeconP4ArcChapterBlock(chapter, derived, fullLabel));
  // Stands in the same order as `blocks`, because the groups refer to both by position.
  const sizes = blocks.map(({ text }) => text.length);
  const casts = chapters.map((chapter) => castOf(chapter.index, chapter.facts));
  const appearances = buildDeconP4Appearances(casts, nameSpans, shortLabel);
  // Like scenes are sought for this one dimension. For the others the list stays empty and the
  // prompt leaves the section out.
  const clusters = dimensionId === "duizhao" ? clusterDeconSameScenes(casts) : [];
  return splitDeconArcGroups(sizes, DECON_P4_ARC_INPUT_CHAR_LIMIT).map((group) => {
    // A group holds positions in `blocks`, not chapter indices: in an arc that begins with chapter
    // 5, position 0 is chapter 5.
    const chapterBlocks = group.flatMap((position) => blocks[position] ?? []);
    return buildDeconP4ArcUserPrompt({ arc, arcStat, chapterBlocks, appearances, clusters, shortLabel });
  });
}

export interface ArcChapterBlock {
  chapterIndex: number;
  text: string;
  windows: CitationWindow[];
}

/** A chapter as an arc's question shows it: what happens, and short quotations that findings may rest on. */
export function buildDeconP4ArcChapterBlock(
  { index, facts }: { index: number; facts: DeconFacts | undefined },
  derived: string,
  fullLabel: LabelOf,
): ArcChapterBlock {
  const label = fullLabel(index);
  // Without windows nothing from this chapter can be cited, though the model still learns that the
  // chapter exists.
  if (!facts) return { chapterIndex: index, text: `${label}（无概要——该章无事实提取行）`, windows: [] };
  // Both the quotations in the text and the windows come from this list, so no passage is shown
  // without a window to cite it by.
  const quoted = [
    ...facts.events.map(({ what, kernel, span }) => ({ item: `事件：${what}${kernel ? "〔核心〕" : ""}`, span })),
    ...facts.foreshadowPlanted.map(({ hint, span }) => ({ item: `伏笔埋点：${hint}`, span })),
  ];
  // Only a place, without a quotation or a window: the closing line of the prompt tells the model
  // not to cite these.
  const gaps = facts.infoGap.map(({ type, span }) => `${type}@P${span.paraStart}`);
  const lines = [
    `${label}概要：${facts.synopsis}`,
    ...quoted.map(({ item, span }) => {
      const place = `@P${span.paraStart}–P${span.paraEnd - 1}`;
      return `  · ${item}「${sliceQuote(derived, span, item)}」${place}`;
    }),
    ...(gaps.length > 0 ? [`  · 信息差：${gaps.join("、")}`] : []),
  ];
  return { chapterIndex: index, text: lines.join("\n"), windows: quoted.map(({ span }) => span) };
}

/** The beginning of a passage. Of a whole chapter it is rather what speaks of `item`. */
export function sliceQuote(derived: string, { charStart, charEnd, paraStart, paraEnd }: DeconSpan, item = ""): string {
  const passage = stripChapterMarkerLines(derived.slice(charStart, charEnd));
  // Measured after the marker lines are gone. A span of several paragraphs is quoted from its
  // beginning, however long it is.
  const isChapter = paraEnd - paraStart === 1 && passage.length > PARAGRAPH_CHARS;
  const quote = cutText(isChapter ? fromLineAbout(item, passage) : passage, DECON_P4_ARC_QUOTE_CHAR_CAP, "");
  // Line breaks become spaces, which keeps the quotation on one line of the prompt. As the cut
  // comes first, the result can be shorter than the cap.
  return quote.replace(/\s+/g, " ").trim();
}

/** The model has told the event in its own words: the line is sought that shares most pairs of characters with them. */
function fromLineAbout(item: string, passage: string): string {
  const pairs = [...bigrams(item).keys()];
  const lines = passage.split("\n");
  // When no line shares a pair, or `item` is empty, the position stays 0 and the quotation starts
  // at the beginning of the passage.
  let best = { at: 0, shared: 0 };
  for (const [at, line] of lines.entries()) {
    const shared = pairs.filter((pair) => line.includes(pair)).length;
    // Strictly more, so the earliest of equal lines wins: with 1, 3 and 3 shared pairs it is the
    // second line.
    if (shared > best.shared) best = { at, shared };
  }
  // The lines after the best one are kept too, since a short line alone may not fill the
  // quotation.
  return lines.slice(best.at).join("\n");
}

export interface ArcGroup {
  arc: DeconArc;
  arcStat: ArcStatistics | undefined;
  /** Those of one group. */
  chapterBlocks: readonly ArcChapterBlock[];
  /** Of the whole arc, as are the like scenes. */
  appearances: AppearanceTable;
  clusters: readonly LikeScenes[];
  shortLabel: LabelOf;
}

export function buildDeconP4ArcUserPrompt(group: ArcGroup): FindingsQuestion {
  const { arc, arcStat, chapterBlocks, appearances, clusters, shortLabel } = group;
  const { lines: appearing, droppedForCap } = appearances;
  const lines = [
    headingOf(group),
    "【本弧统计（程序数出来的；数字照用，不重算）】",
    ...statisticsLines(arc, arcStat),
    "",
    "【出场表（程序从各章事实汇总）】",
    ...(appearing.length > 0 ? appearing : ["（本弧没有登记到出场的人和物）"]),
    ...(droppedForCap > 0 ? [`（出场人物过多，其余 ${droppedForCap} 位略）`] : []),
    "",
    "【各章概要和引文（「」里是原文，后面的 @P 标出它所在的段落范围；结论可以引这个范围里的原文）】",
    ...chapterBlocks.map(({ text }) => text),
    ...(clusters.length > 0
      ? ["", "【同类场景候选（程序按出场人物相似归的组；是不是变奏、变在哪里，由你判断）】"]
      : []),
    ...clusters.map(({ chapters, sharedEntities }) => {
      const labels = joinChapterShortLabels(chapters.map(shortLabel));
      return `- 组：${labels}（共同人物：${sharedEntities.join("、")}）`;
    }),
    "",
    "（结论的 paraRange 只能引上面带段落标记的原文，也就是引文后面 @P 标出的段落范围；章概要、信息差和统计数字不是原文，不能引）",
  ];
  // Windows of this group's chapters only. A passage shown in another group's question is no
  // evidence for this answer.
  return { prompt: lines.join("\n"), windows: chapterBlocks.flatMap(({ windows }) => windows) };
}

function headingOf({ arc, chapterBlocks, shortLabel }: ArcGroup): string {
  const title = arc.title === null ? "" : `（${arc.title}）`;
  const [first, last] = [chapterBlocks[0], chapterBlocks.at(-1)];
  // Fewer blocks than the arc has chapters means that the arc was split. The note then names the
  // group's first and last chapter and asks the model to state openly what may not fit the other
  // groups.
  const isPart = first && last && chapterBlocks.length < arc.chapterCount;
  const shown = isPart ? `${shortLabel(first.chapterIndex)}–${shortLabel(last.chapterIndex)}` : "";
  const note = isPart ? `（本弧材料太多，分组分析，这一组是${shown}；跟别的组结论对不上的地方，照实写明）` : "";
  return `【本弧信息：弧 ${arc.index}${title}——${shortLabel(arc.fromChapter)} 至 ${shortLabel(arc.toChapter)}${note}】`;
}

function statisticsLines(arc: DeconArc, stat: ArcStatistics | undefined): string[] {
  // The arc carries its own chapter and character counts, which stand in when nothing was counted.
  // The counts below then show as 0.
  const { chapterCount, charCount } = stat ?? arc;
  const { hookCount = 0, transitionCount = 0, highlightCount = 0, emotionalBeatCount = 0 } = stat ?? {};
  const { infoGapCount = 0, foreshadowPlantedCount = 0, plotPhaseCounts = {} } = stat ?? {};
  const phases = Object.entries(plotPhaseCounts).filter(([, count]) => count > 0);
  // Characters are rounded to thousands: 12,400 are given as 12k, and fewer than 500 as 0k.
  return [
    `- 章数 ${chapterCount}、约 ${Math.round(charCount / 1000)}k 字`,
    `- 钩子 ${hookCount} 次、转折 ${transitionCount} 次、爽点段 ${highlightCount} 处、情绪拍 ${emotionalBeatCount} 拍`,
    `- 信息差标注 ${infoGapCount} 处、伏笔埋点 ${foreshadowPlantedCount} 处`,
    ...(phases.length > 0
      ? [`- 章主导相位分布：${phases.map(([phase, count]) => `${phase}×${count}`).join("、")}`]
      : []),
  ];
}
