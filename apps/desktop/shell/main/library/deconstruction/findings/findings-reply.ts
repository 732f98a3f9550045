import {
  bracketSpan,
  craftCardCategorySchema,
  type DeconFindings,
  type DeconSpan,
  isRecord,
  listOf,
  parseJson,
  recordOf,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { anchorCitation, buildDeconAnchor } from "../pass-frame/anchors";
import { citation, writtenText } from "../pass-frame/cited-items";
import type { Book } from "../pass-frame/open-pass";

type Finding = DeconFindings["findings"][number];

/** Paragraphs that a question shows, and in which its evidence may stand. */
export type CitationWindow = Pick<DeconSpan, "chapterIndex" | "paraStart" | "paraEnd">;

export interface FindingsQuestion {
  prompt: string;
  windows: readonly CitationWindow[];
}

const claimSchema = z.object({ insight: writtenText, elaboration: writtenText });
const evidenceSchema = z.object(citation);
const writtenIn = (value: unknown): string | undefined => writtenText.safeParse(value).data;

/** Undefined when the reply holds neither findings nor a summary. */
export function parseDeconFindingsResponse(reply: string) {
  const answer = parseJson(bracketSpan(reply) ?? "");
  if (!isRecord(answer)) return undefined;
  const synthesis = typeof answer.synthesis === "string" ? answer.synthesis : undefined;
  if (!Array.isArray(answer.findings) && synthesis === undefined) return undefined;

  let droppedMalformed = 0;
  const findings = listOf(answer.findings).flatMap((item): Finding[] => {
    const claim = claimSchema.safeParse(item).data;
    const found = claim && listOf(recordOf(item)?.evidence);
    const evidence = found?.flatMap((place) => evidenceSchema.safeParse(place).data ?? []) ?? [];
    droppedMalformed += (found?.length ?? 0) - evidence.length;
    if (!claim || evidence.length === 0) {
      droppedMalformed += 1;
      return [];
    }
    const hint = recordOf(item)?.craftHint ?? null;
    const craftHint = readCraftHint(hint);
    if (hint !== null && craftHint === null) droppedMalformed += 1;
    return [{ ...claim, evidence, craftHint }];
  });
  return {
    output: { findings, synthesis: synthesis ?? "" } satisfies DeconFindings,
    /** Findings, pieces of evidence and craft hints of a shape that cannot be used. */
    droppedMalformed,
    itemCount: findings.length,
  };
}

/** Null for a hint that says nothing, or that names a category which does not exist. */
function readCraftHint(value: unknown): Finding["craftHint"] {
  const hint = recordOf(value);
  const named = writtenIn(hint?.category);
  const category = craftCardCategorySchema.safeParse(named).data;
  const termHint = writtenIn(hint?.termHint);
  const tags = listOf(hint?.tags).flatMap((tag) => writtenIn(tag) ?? []);
  if (named !== category || (!category && !termHint && tags.length === 0)) return null;
  return { ...(category && { category }), ...(termHint && { termHint }), ...(tags.length > 0 && { tags }) };
}

/** Keeps what the text bears out. Evidence must lie within one window of the very question that was answered. */
export function verifyDeconFindings(
  { findings }: DeconFindings,
  windows: readonly CitationWindow[],
  book: Pick<Book, "derived" | "blocks">,
) {
  const isBorneOut = (evidence: Finding["evidence"][number]): boolean => {
    const window = windows.find((shown) =>
      buildDeconAnchor(evidence.paraRange, shown, book.blocks, shown.chapterIndex),
    );
    return window !== undefined && anchorCitation(evidence, window, book, window.chapterIndex) !== undefined;
  };
  const checked = findings.map((finding) => ({ ...finding, evidence: finding.evidence.filter(isBorneOut) }));
  const kept = checked.filter(({ evidence }) => evidence.length > 0);
  const evidenceIn = (items: readonly Finding[]): number =>
    items.reduce((sum, { evidence }) => sum + evidence.length, 0);
  return {
    findings: kept,
    droppedFindings: findings.length - kept.length,
    droppedEvidence: evidenceIn(findings) - evidenceIn(kept),
  };
}
