import {
  type ArcBeat,
  type ArcKind,
  type ArcSpan,
  givenFields,
  type RecordArcAuditRequest,
  recordsIn,
  type SceneGraph,
  type StalledArc,
} from "@tessary/shared-contracts";

export type ArcAuditKind = RecordArcAuditRequest["auditKind"];

/** An arc and the part of the story that it has run through so far. */
export interface AuditedArc {
  arcRef: string;
  arcKind: ArcKind;
  span: ArcSpan;
}

/** The story's plan as the run has it; outlines and volumes as they were stored, unchecked. */
export interface PlannedStory {
  episodeOutlines: unknown;
  sceneGraph: SceneGraph | undefined;
  outlinePhases: unknown;
}

/** From this many chapters on the auditor's steps do not reach for reading each of them. */
const LONG_ARC_CHAPTERS = 20;
const MOST_NAMED_CHAPTERS = 20;

/** What is to be audited, as JSON for the auditor. */
export function buildArcAuditContext({
  arcRef,
  arcKind,
  span,
  chaptersSinceLastBeat,
  ...story
}: AuditedArc & PlannedStory & { chaptersSinceLastBeat?: number }): string {
  return JSON.stringify({
    auditTarget: givenFields({ arcRef, arcKind, span, chaptersSinceLastBeat }),
    structure: structureOf({ arcRef, arcKind }, story),
    chapterList: chaptersIn(span, story.episodeOutlines).map(({ id, index, title }) => ({ id, index, title })),
  });
}

function structureOf(
  { arcRef, arcKind }: Pick<AuditedArc, "arcRef" | "arcKind">,
  { sceneGraph, outlinePhases }: PlannedStory,
): object {
  switch (arcKind) {
    case "volume":
      return { phase: recordsIn(outlinePhases).find(({ id }) => id === arcRef) ?? null };
    case "growth":
      return { characterId: arcRef.replace(/^growth:/, "") };
    case "line":
      return { line: sceneGraph?.lines.find(({ id }) => id === arcRef) ?? null };
  }
}

function chaptersIn({ fromEpisodeIndex, toEpisodeIndex }: ArcSpan, episodeOutlines: unknown) {
  return recordsIn(episodeOutlines).filter(
    ({ index }) => typeof index === "number" && index >= fromEpisodeIndex && index <= toEpisodeIndex,
  );
}

export function closureRequirement(): string {
  return [
    "卷弧闭合关口大审（audit_kind=closure）：这一卷刚刚收束，把它从头到尾审一遍。",
    "1. 用 chapter_read 读区间内每一章的正文，一次一章，边读边记，跨轮累积。",
    "2. 先写卷摘要 arcSummary。从读到的正文里写，不拼接章节摘要；写清各条支线、人物成长到了哪一步、情绪和主题的观察，以及还没收的钩子。",
    "3. 再从六个方面审这条弧：volume-arc、arc-drift、foreshadow-payoff、theme-earning、character-arc、emotion-arc。",
    "4. 每条发现定一个去向：defect、deviation 或 gray；每条都要有正文原句和位置作依据。",
  ].join("\n");
}

export function stagnationRequirement(
  { arcRef, chaptersSinceLastBeat, lastBeatEpisodeIndex }: StalledArc,
  currentIndex: number,
): string {
  return [
    `停滞专注审（audit_kind=stagnation）：弧「${arcRef}」已有 ${chaptersSinceLastBeat} 章没有节拍，最后一个节拍在 index ${lastBeatEpisodeIndex}，现在写到 index ${currentIndex}。`,
    "1. 用 chapter_read 读这条弧区间内的正文。",
    "2. 判断这段沉默是故意的长线铺垫，还是漂移/遗忘。主要写成 category 为 arc-drift、verdict 为 stalled 的发现。",
    "3. 只出 findings，不写卷摘要。",
  ].join("\n");
}

/** How a long arc is read within the auditor's steps; empty for a short one. */
export function readingOfLongArc(
  { arcRef, span }: AuditedArc,
  beats: readonly ArcBeat[],
  episodeOutlines: unknown,
  labels: ReadonlyMap<string, string>,
): string {
  const { fromEpisodeIndex, toEpisodeIndex } = span;
  const length = toEpisodeIndex - fromEpisodeIndex + 1;
  if (length < LONG_ARC_CHAPTERS) return "";
  const turns = beats.filter((beat) => beat.arcRef === arcRef).map(({ episodeIndex }) => episodeIndex);
  const indexes = [...new Set([fromEpisodeIndex, ...turns, toEpisodeIndex])].sort((one, other) => one - other);
  const chapters = new Map(chaptersIn(span, episodeOutlines).map((chapter) => [chapter.index, chapter]));
  const named = spreadOver(indexes, MOST_NAMED_CHAPTERS).map((index) => {
    const { id, title } = chapters.get(index) ?? {};
    return `${labels.get(String(id)) ?? `第${index + 1}章`}${title ? `《${title}》` : ""}`;
  });
  return [
    `\n这条弧有 ${length} 章，步数不够逐章读，改为这样读：`,
    `- 走向用 query_chapter_summary 看，fromIndex 从 ${fromEpisodeIndex} 起，toIndex 到 ${toEpisodeIndex} 止，一次最多 50 章。`,
    "- 只有点到名的几章读全文，一步里同时读几章。",
    "- 最迟在第 25 步交出答案。没读全的，degraded 写 true，并在 degradationNote 里说明。",
    `点名：${named.join("、")}。`,
  ].join("\n");
}

/** At most `most` of the items, the first and the last among them. */
function spreadOver<Item>(items: readonly Item[], most: number): Item[] {
  if (items.length <= most) return [...items];
  const places = new Set(Array.from({ length: most }, (_, at) => Math.round((at * (items.length - 1)) / (most - 1))));
  return items.filter((_, at) => places.has(at));
}
