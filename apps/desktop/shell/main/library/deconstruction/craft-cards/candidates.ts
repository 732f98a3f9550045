import {
  type ChapterSpan,
  type DeconFindings,
  type DeconSpan,
  deconFindingsSchema,
  type ParagraphBlock,
} from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";
import { teachingIdFor } from "../../craft/cards/new-card";
import { craftPassesOf } from "../findings/craft-passes";
import { buildDeconAnchor, type CitedRange, isQuoteInSpan } from "../pass-frame/anchors";
import type { DeconRecords } from "../records/deconstruction-records";

type Finding = DeconFindings["findings"][number];

/** A finding that is to become a craft card, with the id of what it teaches. */
export interface Candidate extends Finding {
  teachingId: string;
  /** By which the id was made. */
  quote: string;
}

export interface FindingsSource {
  jobId: string;
  materialId: string;
  materialContentHash: string;
}

/** What the craft dimensions of a job have found. Of findings that begin with the same quotation the first one counts. */
export async function collectDeconP6Candidates(
  records: Pick<DeconRecords, "listDeconProductPasses" | "readDeconProducts">,
  { jobId, materialId, materialContentHash }: FindingsSource,
): Promise<{ candidates: Candidate[]; findingsWithoutHint: number }> {
  const candidates = new Map<string, Candidate>();
  let findingsWithoutHint = 0;
  const collect = (finding: Finding): void => {
    const quote = finding.evidence[0]?.quote;
    if (!finding.craftHint || quote === undefined) {
      findingsWithoutHint += 1;
      return;
    }
    const teachingId = teachingIdFor(materialId, materialContentHash, quote);
    if (!candidates.has(teachingId)) candidates.set(teachingId, { ...finding, teachingId, quote });
  };
  for (const pass of craftPassesOf(records, jobId)) {
    await mapInTurns(await records.readDeconProducts(jobId, pass), ({ payload }) =>
      deconFindingsSchema.safeParse(payload).data?.findings.forEach(collect),
    );
  }
  return { candidates: [...candidates.values()], findingsWithoutHint };
}

export interface VerifiedAnchors {
  mainAnchor: DeconSpan;
  /** The main one and all others. */
  anchors: DeconSpan[];
  droppedEvidence: number;
}

/** Where the quotations of a finding stand. Undefined when none of them does where it says. */
export function verifyDeconP6Anchors(
  { evidence }: Pick<Candidate, "evidence">,
  blocks: readonly ParagraphBlock[],
  chapters: readonly ChapterSpan[],
  derived: string,
): VerifiedAnchors | undefined {
  const anchors = evidence.flatMap(({ paraRange, quote }) => {
    const span = deconP6EvidenceSpan(paraRange, blocks, chapters);
    return span && isQuoteInSpan(quote, derived.slice(span.charStart, span.charEnd)) ? span : [];
  });
  const [mainAnchor] = anchors;
  return mainAnchor && { mainAnchor, anchors, droppedEvidence: evidence.length - anchors.length };
}

/** The chapter is the one in which the range begins, and 0 for a range before the first. */
export function deconP6EvidenceSpan(
  paraRange: CitedRange,
  blocks: readonly ParagraphBlock[],
  chapters: readonly ChapterSpan[],
): DeconSpan | undefined {
  const span = buildDeconAnchor(paraRange, { paraStart: 0, paraEnd: blocks.length }, blocks, 0);
  if (!span) return undefined;
  const holder = chapters.find(({ charStart, charEnd }) => charStart <= span.charStart && span.charStart < charEnd);
  return { ...span, chapterIndex: holder?.index ?? 0 };
}
