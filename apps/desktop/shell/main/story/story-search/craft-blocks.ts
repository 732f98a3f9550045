/*
 * Turns craft search hits into the Markdown text that a model reads. A hit becomes either a
 * document block from the indexed text or, if its id carries the card prefix and card data is at
 * hand, a card block from the current card. The caller looks up spans and cards beforehand and
 * passes them in, so nothing is loaded here. Blocks keep the order of the hits, and a text is
 * returned even when there is nothing to show.
 */
import {
  CARD_CRAFT_ID_PREFIX,
  type CraftHit,
  type CraftTeaching,
  craftCategoryGlossLabel,
  cutText,
} from "@tessary/shared-contracts";
import type { CardNote, CardRenderContext, SourceSpan } from "./craft-sources";

/** In UTF-16 units, of each hit. */
const BODY_CAP = 800;
/**
 * Also in UTF-16 units, but for the quote of one teaching.
 */
const TEACHING_QUOTE_CAP = 120;

/**
 * Either may be undefined. Without spans a document block has no source line, and without cards
 * even card hits are rendered as documents from the index.
 */
export interface CraftSources {
  spans: ReadonlyMap<string, SourceSpan> | undefined;
  cards: CardRenderContext | undefined;
}

export function formatCraftHitsForLlm(
  query: string,
  hits: readonly CraftHit[],
  tags: readonly string[],
  { spans, cards }: CraftSources,
): string {
  if (hits.length === 0) {
    // The tags are named only when the query is blank. With both given, the message names the
    // query alone.
    return tags.length > 0 && query.trim() === ""
      ? `未找到匹配标签 ${hashTags(tags)} 的 craft 条目。`
      : `未找到与 "${query}" 相关的 craft 文档。`;
  }
  // `flatMap` lets a hit yield one block or, through an empty array, none.
  const blocks = hits.flatMap((hit) => {
    if (!cards || !hit.craftId.startsWith(CARD_CRAFT_ID_PREFIX)) return renderDocBlock(hit, spans?.get(hit.craftId));
    // A card hit without a note is dropped, as its indexed text may no longer hold.
    const note = cards.notes.get(hit.craftId);
    return note ? renderCraftCardBlock(hit, note, cards.materialNames) : [];
  });
  // There were hits, but none of them could be shown, which is a different answer from finding
  // nothing.
  return blocks.length > 0 ? blocks.join("\n\n") : "命中的手艺卡已删除或审阅状态已变化，本次无可注入的手艺内容。";
}

export const hashTags = (tags: readonly string[]) => tags.map((tag) => `#${tag}`).join(" ");

export function renderDocBlock(hit: CraftHit, span: SourceSpan | undefined): string {
  return [
    `## ${hit.name} (${hit.craftType})`,
    cutText(hit.bodyText, BODY_CAP),
    ...(span ? [sourceNote(span, "材料派生 .md 基面")] : []),
    relevanceLine(hit),
  ].join("\n");
}

/** The card as it is now: the index may hold an older one. */
export function renderCraftCardBlock(
  hit: CraftHit,
  { card, termName }: CardNote,
  materialNames: CardRenderContext["materialNames"],
): string {
  const { title, category, claim, tags, teachings } = card;
  // A term name that is undefined leaves no dangling separator.
  const kind = [craftCategoryGlossLabel(category), termName].filter((name) => name !== undefined).join("·");
  // Numbered after the selection, so the list starts at 1 without gaps whatever was left out.
  const taught = shownTeachings(teachings).map((teaching, place) => {
    const { materialId, quote, author, anchor } = teaching;
    const source = `「${cutText(quote, TEACHING_QUOTE_CAP)}」${author === null ? "" : `（${author}）`}`;
    return `${place + 1}. ${source} ${teachingAnchorNote(anchor, materialNames.get(materialId))}`;
  });
  return [
    `## ${title}（${kind}）`,
    `主张：${cutText(claim.condensed, BODY_CAP)}`,
    ...listUnder("操作要点", claim.points),
    ...listUnder("适用场景", claim.scenarios),
    ...listUnder("反例", claim.counterexamples),
    ...(tags.length > 0 ? [`标签: ${hashTags(tags)}`] : []),
    ...(taught.length > 0 ? ["讲法：", ...taught] : []),
    relevanceLine(hit),
  ].join("\n");
}

/** The author's choice where there is one, and never what the author has rejected. */
function shownTeachings(teachings: readonly CraftTeaching[]): CraftTeaching[] {
  const ranked = (rank: CraftTeaching["rank"]) => teachings.filter((teaching) => teaching.rank === rank);
  // One approved teaching is enough to hide the normal ones: of one approved and three normal,
  // only the approved one is shown.
  const approved = ranked("approved");
  return approved.length > 0 ? approved : ranked("normal");
}

/**
 * An empty list leaves no trace, not even its label. Otherwise the leading empty string becomes a
 * blank line before the label.
 */
function listUnder(label: string, items: readonly string[]): string[] {
  return items.length > 0 ? ["", `${label}：`, ...items.map((item) => `- ${item}`)] : [];
}

/**
 * Without a known name the material is called just "材料", and the position is still given.
 */
export function teachingAnchorNote(anchor: SourceSpan, materialName: string | undefined): string {
  const name = materialName === undefined ? "材料" : `材料「${materialName}」`;
  return sourceNote(anchor, `${name}派生 .md 基面`);
}

function sourceNote({ paraStart, paraEnd, charStart, charEnd }: SourceSpan, base: string): string {
  return `_原文定位: 段落 ${paraStart}–${paraEnd} · 字符 ${charStart}–${charEnd}（${base}，可回原文）_`;
}

function relevanceLine({ score, vecDistance, rerankScore }: CraftHit): string {
  // Compared with undefined, so a distance of 0 is still shown, as `vec=0.000`.
  const distance = vecDistance === undefined ? "" : ` vec=${vecDistance.toFixed(3)}`;
  const rerank = rerankScore === undefined ? "" : ` rerank=${rerankScore.toFixed(3)}`;
  return `_相关性: ${score.toFixed(4)}${distance}${rerank}_`;
}
