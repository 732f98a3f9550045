/*
 * Has a model read a novel one chapter at a time and stores what it finds as one record of facts
 * per chapter. A chapter is cut into segments, each segment is a question, and the replies are
 * merged after items without a valid citation have been dropped. The chapters go in order because
 * each question carries the synopses stored for the chapters just before it. The dictionary of
 * names has to be stored before the first chapter is read. One stats object is filled along the
 * way and is handed to resultOf before the work starts.
 */
import {
  buildChapterSegments,
  type DeconDictionaryEntry,
  type DeconFacts,
  deconFactsSchema,
  type ParagraphRange,
} from "@tessary/shared-contracts";
import { hashDeconFactsOutput } from "../jobs/output-hashes";
import { anchorItems, type Citation } from "../pass-frame/anchors";
import { askForLists } from "../pass-frame/ask-for-lists";
import { type Book, openPass, type PassForm } from "../pass-frame/open-pass";
import type { PassRunner } from "../pass-frame/pass-deps";
import { resultOf } from "../pass-frame/pass-result";
import { type DeconUnit, openUnit } from "../pass-frame/run-unit";
import { buildDeconFactsUserPrompt, DECON_P1B_SYSTEM_PROMPT } from "./facts-prompt";
import { capDeconSynopsisToContract, parseDeconFactsSegmentResponse } from "./facts-reply";

const DECON_P1B_FACTS_MAX_TOKENS = 10_240;
const DECON_P1B_PREV_SYNOPSIS_WINDOW = 3;
/**
 * The system prompt names the same limit of three hundred to the model, so the two have to change
 * together.
 */
const DECON_P1B_MAX_ITEMS_PER_SEGMENT = 300;

const FORM: PassForm = {
  pass: "p1b",
  waitsForChapters: true,
  announcesUnits: true,
  unreadable: "无法锚定 facts 基面",
  blank: "不可提取",
  cutOff: { status: "failed", addition: "——已挂起，不落半程产物" },
};

const newStats = () => ({
  chapters: 0,
  /** Read before. */
  skipped: 0,
  extracted: 0,
  /** Items whose quotation does not stand where they say. */
  droppedNoAnchor: 0,
  droppedMalformed: 0,
  emptySegmentChapters: 0,
  synopsisSentencesDropped: 0,
});
type Stats = ReturnType<typeof newStats>;

/** Reads a novel chapter by chapter: who is in it, what happens, what is planted. All later passes build on it. */
export const runDeconP1b: PassRunner = (jobId, deps) => {
  const stats = newStats();
  return resultOf(stats, async () => {
    const pass = await openPass(jobId, deps, FORM);
    const { book, job } = pass;
    const { records, log } = deps;
    // Goes to the records at every call, so a chapter stored a moment ago already gives its
    // synopsis to the next one.
    const factsOf = (index: number) => records.getDeconChapterFacts(job.materialRef, job.derivedHash, index)?.facts;
    const { chapters } = book.material;
    stats.chapters = chapters.length;

    let dictionary: readonly DeconDictionaryEntry[] | undefined;
    for (const chapter of chapters) {
      // The callback gives the hash of what is stored for this chapter, or undefined where there
      // is nothing. Without a unit to work on, the chapter counts as read before.
      const unit = await openUnit(pass, String(chapter.index), () => {
        const facts = factsOf(chapter.index);
        return facts && hashDeconFactsOutput(facts);
      });
      if (!unit) {
        stats.skipped += 1;
        continue;
      }
      unit.requireModel();
      // Loaded once, at the first chapter that has to be read. A run that skips every chapter
      // therefore does not ask for it. A dictionary without entries is good enough; only a missing
      // one ends the pass.
      dictionary ??= records.getDeconDictionary(job.materialRef, job.derivedHash)?.entries;
      if (!dictionary) throw unit.fail("实体词典不存在（tessary_decon_dictionary 无同指纹行）——先跑 P1a 再跑 P1b");

      const segments = buildChapterSegments(book.blocks, book.blocksOverlapping(chapter));
      // Such a chapter is left before the unit begins: no question is asked and nothing is stored,
      // and the pass goes on with the next chapter.
      if (segments.length === 0) {
        stats.emptySegmentChapters += 1;
        const warning =
          "decon p1b: chapter has no extractable segments (marker-only or blank) - skipped without failing the pass";
        log.warn({ jobId, chapterIndex: chapter.index }, warning);
        continue;
      }
      unit.begin();
      // The counter runs over the whole pass, so the warning for this chapter needs the
      // difference.
      const droppedBefore = stats.droppedNoAnchor;
      const synopses = windowSynopses((index) => factsOf(index)?.synopsis, chapter.index, book.shortLabel);
      const facts = await readChapter(book, unit, { index: chapter.index, segments, dictionary, synopses }, stats);
      // The hash returned here is made by the same function as the one compared when the unit is
      // opened, so a later run can recognise these facts.
      unit.store(`facts:${chapter.index}`, () => {
        const { materialRef, derivedHash } = job;
        records.upsertDeconChapterFacts({ materialRef, derivedHash, chapterIndex: chapter.index, facts });
        return hashDeconFactsOutput(facts);
      });
      stats.extracted += 1;
      const dropped = stats.droppedNoAnchor - droppedBefore;
      if (dropped > 0) {
        const warning =
          "decon p1b: items dropped for missing anchor (fabricated paraRange or quote) - no-anchor-no-keep discipline";
        log.warn({ jobId, chapterIndex: chapter.index, dropped }, warning);
      }
    }
  });
};

/** What has happened just before a chapter, a line each. */
export function windowSynopses(
  synopsisOf: (chapterIndex: number) => string | undefined,
  chapterIndex: number,
  label: (chapterIndex: number) => string,
): string[] {
  const lines: string[] = [];
  // Chapter 4 gets the lines of chapters 1, 2 and 3, chapter 1 only that of chapter 0, and chapter
  // 0 none. A chapter without a synopsis leaves a gap; the window does not reach further back to
  // fill it.
  for (let index = Math.max(0, chapterIndex - DECON_P1B_PREV_SYNOPSIS_WINDOW); index < chapterIndex; index++) {
    const synopsis = synopsisOf(index);
    if (synopsis) lines.push(`${label(index)}：${synopsis}`);
  }
  return lines;
}

interface ChapterToRead {
  index: number;
  segments: readonly ParagraphRange[];
  dictionary: readonly DeconDictionaryEntry[];
  synopses: readonly string[];
}

async function readChapter(
  book: Book,
  unit: DeconUnit,
  { index, segments, dictionary, synopses }: ChapterToRead,
  stats: Stats,
): Promise<DeconFacts> {
  const label = book.shortLabel(index);
  const synopsisParts: string[] = [];
  const lists: Omit<DeconFacts, "synopsis"> = {
    entities: [],
    events: [],
    relationshipEdges: [],
    foreshadowPlanted: [],
    infoGap: [],
  };
  const limit = DECON_P1B_MAX_ITEMS_PER_SEGMENT;
  const replies = await askForLists(unit, segments, {
    question: (segment) => ({
      slot: "extraction",
      system: DECON_P1B_SYSTEM_PROMPT,
      user: buildDeconFactsUserPrompt({ dictionary, synopses, book, segment }),
      maxTokens: DECON_P1B_FACTS_MAX_TOKENS,
      label: `p1b ${label}提取`,
    }),
    parse: parseDeconFactsSegmentResponse,
    limit,
    unreadable: `${label}提取输出不可解析为 JSON 对象——整体拒收（不硬给 facts）`,
    tooMany: (count) =>
      `${label}提取条目数 ${count} 超过上限 ${limit}——为避免静默截断已挂起（材料可能异常，请人工检查）`,
  });
  for (const { part: segment, reply } of replies) {
    const { output, droppedMalformed } = reply;
    stats.droppedMalformed += droppedMalformed;

    // Keeps the items that can be placed in this segment and adds the others to the counter of the
    // pass. All five lists go through it, so droppedNoAnchor is a sum over every kind of item.
    const anchored = <Item extends Citation>(items: readonly Item[]) => {
      const kept = anchorItems(items, segment, book, index);
      stats.droppedNoAnchor += items.length - kept.length;
      return kept;
    };
    synopsisParts.push(output.synopsis);
    lists.entities.push(...anchored(output.entities));
    lists.events.push(...anchored(output.events));
    lists.relationshipEdges.push(...anchored(output.relationshipEdges));
    lists.foreshadowPlanted.push(...anchored(output.foreshadowPlanted));
    lists.infoGap.push(...anchored(output.infoGap));
  }
  // The limit on sentences holds for the chapter, not for a segment: the parts are joined in the
  // order of the segments, and what comes after the limit is cut and counted.
  const { synopsis, droppedSentences } = capDeconSynopsisToContract(synopsisParts);
  stats.synopsisSentencesDropped += droppedSentences;
  // In the order of the schema: the hash has to be that of the facts as they read back.
  const facts = deconFactsSchema.safeParse({ synopsis, ...lists }).data;
  // The data is undefined when the merged facts do not fit the schema. Throwing here means that
  // nothing of the chapter is stored.
  if (!facts) throw unit.failAnew(`${label}合并 facts 未过契约校验（内部错误——锚定映射与契约漂移，请报告）`);
  return facts;
}
