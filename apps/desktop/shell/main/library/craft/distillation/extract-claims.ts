import {
  bracketSpan,
  buildBlockChapterMap,
  buildExtractSegments,
  type CraftClaimExtractionItem,
  type CraftDistillRest,
  type CraftDistillStats,
  type CraftTeachingAnchor,
  craftClaimExtractionItemSchema,
  cutText,
  isQuoteInSpan,
  type Material,
  type ParagraphBlock,
  type ParagraphRange,
  parseJson,
  stripChapterMarkerLines,
} from "@tessary/shared-contracts";
import { teachingIdFor } from "../cards/new-card";
import {
  buildClaimExtractionUserPrompt,
  CLAIM_EXTRACTION_CORRECTION,
  CLAIM_EXTRACTION_SYSTEM_PROMPT,
} from "./prompts/extract-claims";
import { type AskModel, DistillFailure } from "./run-end";

const CLAIM_EXTRACTION_MAX_TOKENS = 16_384;
const MAX_CLAIMS_PER_MATERIAL = 200;
/** A model whose first replies are all of no use is not asked about the rest of a long novel. */
const MOST_IN_VAIN = 3;

/** A claim whose quote stands where the model said. */
export interface AnchoredClaim {
  item: CraftClaimExtractionItem;
  anchor: CraftTeachingAnchor;
}

export interface ExtractedClaims {
  anchored: AnchoredClaim[];
  /** The portions of which the model gave no readable account. */
  unread: UnreadPortion[];
}

export type UnreadPortion = CraftDistillRest["portions"][number];

export interface ExtractionInput {
  material: Material;
  derivedText: string;
  blocks: readonly ParagraphBlock[];
  /** All that an earlier run has left to do. */
  rest?: CraftDistillRest;
  ask: AskModel;
  /** Counted on. */
  stats: CraftDistillStats;
}

/**
 * Reads the whole material, portion by portion. A model that does not answer ends it; a reply that stays unreadable costs
 * its own portion only, since the others are paid for.
 */
export async function extractClaims({
  material,
  derivedText,
  blocks,
  rest,
  ask,
  stats,
}: ExtractionInput): Promise<ExtractedClaims> {
  const chapterOf = buildBlockChapterMap(blocks, material.chapters);
  const claims = new Map<string, AnchoredClaim>();
  const unread: UnreadPortion[] = [];
  const take = (elements: readonly unknown[], segment: ParagraphRange) => {
    for (const element of elements) {
      const { data: item } = craftClaimExtractionItemSchema.safeParse(element);
      if (!item) {
        stats.droppedMalformed++;
        continue;
      }
      stats.claims++;
      // At once: a long novel would go on for thousands of paid calls towards the same end.
      if (stats.claims > MAX_CLAIMS_PER_MATERIAL) {
        throw new DistillFailure(
          `切条主张数 ${stats.claims} 超过上限 ${MAX_CLAIMS_PER_MATERIAL}——为避免静默截断已挂起（材料可能异常，请人工检查）。`,
        );
      }
      const anchor = anchorOf(item, { derivedText, blocks, segment, chapterOf });
      if (!anchor) {
        stats.droppedNoAnchor++;
        continue;
      }
      stats.anchored++;
      const teachingId = teachingIdFor(material.materialId, material.contentHash, item.quote);
      if (!claims.has(teachingId)) claims.set(teachingId, { item, anchor });
    }
  };

  const left = rest && placedAnew(rest, { derivedText, blocks });
  if (left) take(left.claims, { paraStart: 0, paraEnd: blocks.length });
  const isLeft = ({ paraStart, paraEnd }: ParagraphRange) =>
    !left || left.portions.some((paragraph) => paraStart <= paragraph && paragraph < paraEnd);
  const segments = buildExtractSegments(blocks, material.chapters).filter(isLeft);
  for (const [at, segment] of segments.entries()) {
    const user = buildClaimExtractionUserPrompt(derivedText, blocks, segment, material);
    const reply = await askForClaims(user, ask);
    if ("unreadable" in reply) {
      unread.push({
        firstParagraph: segment.paraStart,
        beginning: beginningOf({ derivedText, blocks }, segment.paraStart),
      });
      const isAllInVain = !rest && unread.length > at && unread.length >= Math.min(segments.length, MOST_IN_VAIN);
      if (isAllInVain) throw new DistillFailure(reply.unreadable);
      continue;
    }
    take(reply, segment);
  }
  return { anchored: [...claims.values()], unread };
}

type Paragraphs = Pick<ExtractionInput, "derivedText" | "blocks">;

/** Since that run, the author may have put paragraphs in before what was left, or taken some out. */
function placedAnew({ claims, portions }: CraftDistillRest, text: Paragraphs) {
  const placeOf = (former: number, isMeant: (paragraph: number) => boolean) => {
    const found = isMeant(former) ? former : text.blocks.findIndex((_, at) => isMeant(at));
    return found < 0 ? former : found;
  };
  return {
    claims: claims.map((claim) => {
      const { start, end } = claim.paraRange;
      const at = placeOf(start, (first) => isQuoteInSpan(claim.quote, textOf(text, first, first + end - start)));
      return { ...claim, paraRange: { start: at, end: at + end - start } };
    }),
    portions: portions.map(({ firstParagraph, beginning }) =>
      placeOf(firstParagraph, (at) => beginningOf(text, at) === beginning),
    ),
  };
}

const beginningOf = (text: Paragraphs, paragraph: number): string =>
  cutText(stripChapterMarkerLines(textOf(text, paragraph, paragraph + 1)).trim(), 20, "");

function textOf({ derivedText, blocks }: Paragraphs, first: number, end: number): string {
  const [from, to] = [blocks[first], blocks[end - 1]];
  return from && to ? derivedText.slice(from.start, to.end) : "";
}

/** Asks a second time when the first reply cannot be read. */
async function askForClaims(user: string, ask: AskModel): Promise<unknown[] | { unreadable: string }> {
  const first = await attempt(user, ask);
  return "unreadable" in first ? attempt(`${user}\n\n${CLAIM_EXTRACTION_CORRECTION}`, ask) : first;
}

async function attempt(user: string, ask: AskModel): Promise<unknown[] | { unreadable: string }> {
  const reply = await ask({
    slot: "extraction",
    system: CLAIM_EXTRACTION_SYSTEM_PROMPT,
    user,
    maxTokens: CLAIM_EXTRACTION_MAX_TOKENS,
  });
  if ("failure" in reply) throw new DistillFailure(`切条调用失败：${reply.failure}`);
  if (reply.finishReason === "length") {
    return { unreadable: "切条输出因 token 上限截断（finishReason=length）——已挂起，不落半程产物。" };
  }
  if (reply.text.trim() === "") return { unreadable: "切条返回空回复——已挂起。" };
  const claims = parseJson(bracketSpan(reply.text, "[") ?? "");
  return Array.isArray(claims) ? claims : { unreadable: "切条输出不可解析为 JSON 数组——整体拒收（不硬给切条）。" };
}

interface Place {
  derivedText: string;
  blocks: readonly ParagraphBlock[];
  segment: ParagraphRange;
  chapterOf: readonly number[];
}

/** Undefined where the model made up the paragraphs or the quote. */
function anchorOf(
  { paraRange: { start, end }, quote }: CraftClaimExtractionItem,
  { derivedText, blocks, segment, chapterOf }: Place,
): CraftTeachingAnchor | undefined {
  const charStart = blocks[start]?.start;
  const charEnd = blocks[end - 1]?.end;
  const isInSegment = segment.paraStart <= start && end <= segment.paraEnd && start < end;
  if (!isInSegment || charStart === undefined || charEnd === undefined) return undefined;
  if (!isQuoteInSpan(quote, derivedText.slice(charStart, charEnd))) return undefined;
  return { chapterIndex: chapterOf[start] ?? 0, charStart, charEnd, paraStart: start, paraEnd: end };
}
