/*
 * Draws entries on the world, the rules or the tone of a book out of its text, each with the
 * places that bear it out. Candidate paragraphs are picked first, the model is asked about them,
 * and its reply is then held against the same paragraphs, so prompt and check must get the same
 * list. Entries that fail the check or go beyond the cap are left out and logged.
 */
import type { DeconCanonPayload, DeconSpan } from "@tessary/shared-contracts";
import { isQuoteInText } from "../pass-frame/anchors";
import { type BuildDomain, type CanonDraft, callDeconP2LlmParsed, countIn } from "./canon-domain";
import {
  buildDeconRecallUserPrompt,
  DECON_P2_RECALL_SYSTEM_PROMPT,
  parseDeconRecallResponse,
  REJECTED_RECALL,
  type RecallDomain,
  type RecalledEntry,
} from "./recall-prompt";
import { type CandidateParagraph, recallByWords, sampleParagraphs, settingNames } from "./recalled-paragraphs";

const DECON_P2_RECALL_MAX_TOKENS = 8192;
const DECON_P2_MAX_ENTRIES_PER_DOMAIN = 30;

/**
 * Expects single spaces: two in a row would yield an empty keyword.
 */
const words = (list: string): string[] => list.split(" ");
const DECON_P2_WORLD_KEYWORDS = words(
  "世界 大陆 王国 帝国 王朝 国家 边境 边疆 地域 疆域 势力 组织 家族 学院 城市 小镇 村庄 森林 山脉 河流 海洋 岛屿 沙漠 草原 星球 宇宙",
);
const DECON_P2_RULE_KEYWORDS = words(
  "规则 规矩 规定 禁令 禁忌 禁止 法律 律法 法度 制度 章程 约定 契约 等级 阶层 阶级 惩罚 限制 必须 不可 不得 违者",
);

/** A tone is everywhere: without keywords the whole book is sampled. */
const KEYWORDS: Readonly<Record<RecallDomain, readonly string[] | undefined>> = {
  world: DECON_P2_WORLD_KEYWORDS,
  rule: DECON_P2_RULE_KEYWORDS,
  tone: undefined,
};

/** What the text says of its world, its rules and its tone. The model finds it, and has to show where. */
export const assembleRecallDomain =
  (domain: RecallDomain): BuildDomain =>
  async ({ unit, audit }, { book, entities }) => {
    const { jobId, deps } = unit.pass;
    const keywords = KEYWORDS[domain];
    const paragraphs = keywords ? await recallByWords(book, keywords, settingNames(entities)) : sampleParagraphs(book);
    // With no candidates there is nothing to cite, so the model is not asked.
    if (paragraphs.length === 0) return [];

    const answer = await callDeconP2LlmParsed(unit, {
      slot: "extraction",
      system: DECON_P2_RECALL_SYSTEM_PROMPT,
      user: buildDeconRecallUserPrompt(domain, paragraphs),
      maxTokens: DECON_P2_RECALL_MAX_TOKENS,
      parse: parseDeconRecallResponse,
      correction: REJECTED_RECALL,
    });
    if (!answer.ok) throw unit.endOn(answer);

    const { entries, droppedNoAnchor, droppedOverflow } = buildDeconRecallEntries(
      domain,
      answer.reply,
      paragraphs,
      book.derived,
    );
    if (droppedNoAnchor > 0) {
      const warning =
        "decon p2: recall entries dropped for missing anchor (out-of-candidate paraRange or fabricated quote)";
      deps.log.warn({ jobId, domain, droppedNoAnchor }, warning);
    }
    if (droppedOverflow > 0) {
      countIn(audit, "entriesOverflow", droppedOverflow);
      const warning = "decon p2: recall entries overflow per-domain cap - dropped with count (not silent)";
      deps.log.warn({ jobId, domain, droppedOverflow }, warning);
    }
    return entries;
  };

/**
 * Takes the entries in the order of the reply. Once thirty are accepted, the rest count as
 * overflow without being checked: 35 good ones give 30 and 5.
 */
export function buildDeconRecallEntries(
  domain: RecallDomain,
  recalled: readonly RecalledEntry[],
  paragraphs: readonly CandidateParagraph[],
  derived: string,
): { entries: CanonDraft[]; droppedNoAnchor: number; droppedOverflow: number } {
  // Keyed by the number in the book, since the candidates have gaps and their place in the list
  // says nothing.
  const byNumber = new Map(paragraphs.map((paragraph) => [paragraph.paraIndex, paragraph]));
  const entries: CanonDraft[] = [];
  let [droppedNoAnchor, droppedOverflow] = [0, 0];
  for (const { name, summary, paraRanges, quote } of recalled) {
    if (entries.length >= DECON_P2_MAX_ENTRIES_PER_DOMAIN) {
      droppedOverflow += 1;
      continue;
    }
    const anchors = anchorsOf(paraRanges, byNumber);
    // A function, so that the text is put together only when there is a quote to look for. It is
    // cut from the book itself, not from the candidate's text, which may have lost lines.
    const anchoredText = () => anchors.map(({ charStart, charEnd }) => derived.slice(charStart, charEnd)).join("\n");
    if (anchors.length === 0 || (quote !== undefined && !isQuoteInText(quote, anchoredText()))) {
      droppedNoAnchor += 1;
      continue;
    }
    // The quote has been found in the cited text by now, so having one is enough for "exact".
    // Rules and tones carry the summary a second time under a key of their own.
    const payload: DeconCanonPayload = {
      evidence: quote === undefined ? "inferred" : "exact",
      ...(domain === "rule" && { statement: summary }),
      ...(domain === "tone" && { baseline: summary }),
      summary,
    };
    entries.push({ name, payload, anchors });
  }
  return { entries, droppedNoAnchor, droppedOverflow };
}

/** None when one of the ranges begins or ends at a paragraph that the model was not shown: the entry is a guess then. */
function anchorsOf(
  ranges: RecalledEntry["paraRanges"],
  byNumber: ReadonlyMap<number, CandidateParagraph>,
): DeconSpan[] {
  const anchors: DeconSpan[] = [];
  for (const { start, end } of ranges) {
    // The end is exclusive: a range from 12 to 15 has 14 as its last paragraph. Those in between
    // are not looked up.
    const [first, last] = [byNumber.get(start), byNumber.get(end - 1)];
    if (!first || !last || start >= end) return [];
    const { chapterIndex, charStart } = first;
    // A span names one chapter, so a range over two is skipped. The entry stands if another of its
    // ranges holds.
    if (last.chapterIndex !== chapterIndex) continue;
    anchors.push({ chapterIndex, charStart, charEnd: last.charEnd, paraStart: start, paraEnd: end });
  }
  return anchors;
}
