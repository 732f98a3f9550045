/*
 * Asks the model, one claim after another, under which vocabulary term a claim belongs. An answer
 * either names an active term by its id or proposes a new term, which is matched against this
 * run's proposals and then against the stored terms. Claims without a usable answer are set aside
 * and counted, while the others go on. Nothing is stored here: new terms are returned with the
 * claims for the landing to write.
 */
import {
  bracketSpan,
  type CraftCardCategory,
  type CraftClaim,
  type CraftClaimExtractionItem,
  type CraftDistillStats,
  type CraftKnownTermCategorization,
  type CraftTerm,
  craftKnownTermCategorizationSchema,
  craftProposedTermCategorizationSchema,
  cutText,
  isRecord,
  type Material,
  parseJson,
} from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import type { CraftTerms } from "../terms";
import type { AnchoredClaim } from "./extract-claims";
import { buildCategorizationUserPrompt, CATEGORIZATION_SYSTEM_PROMPT } from "./prompts/categorise-claim";
import type { AskModel } from "./run-end";

const CATEGORIZATION_MAX_TOKENS = 1024;
const PROPOSED_TERM_NOTE = "蒸馏管线归类提案（词表外命中，待人审核准/归并）";

export interface CategorisedClaim extends AnchoredClaim, CraftKnownTermCategorization {}

export interface CategorisedClaims {
  claims: CategorisedClaim[];
  /** Stored only when the claims land. */
  proposedTerms: CraftTerm[];
  /** Those that found no place. */
  dropped: CraftClaimExtractionItem[];
}

export interface CategorisationInput {
  material: Material;
  ask: AskModel;
  terms: CraftTerms;
  /** Counted on. */
  stats: CraftDistillStats;
  log: Logger;
}

/** Files each claim under a term, which may be one that the model proposes. */
export async function categoriseClaims(
  anchored: readonly AnchoredClaim[],
  { material, ask, terms, stats, log }: CategorisationInput,
): Promise<CategorisedClaims> {
  // Read once before the loop, so every claim of this run is offered, and checked against, the
  // same list.
  const activeTerms = terms.listCraftTerms({ status: "active" });
  const claims: CategorisedClaim[] = [];
  const proposedTerms = new Map<string, CraftTerm>();
  const dropped: CraftClaimExtractionItem[] = [];

  /** Two proposals of one name are one term, also when the other was made long ago and has been merged since. */
  const termProposedAs = (category: CraftCardCategory, name: string): CraftTerm => {
    const termId = terms.proposedCraftTermId(category, name);
    // This run's own proposals come first, because they are not stored yet and a lookup by name
    // would miss them.
    const proposed = proposedTerms.get(termId);
    if (proposed) return proposed;
    const present = terms.findCraftTermByName(category, name);
    // A term that was merged away leads to the one it was merged into; if that yields nothing, the
    // term stands as it was found.
    if (present) return terms.resolveTermTombstone(present.termId) ?? present;
    const term: CraftTerm = { termId, category, name, status: "pending", mergedInto: null, note: PROPOSED_TERM_NOTE };
    proposedTerms.set(termId, term);
    return term;
  };

  // One at a time, so a term proposed for one claim is already in the map when the next claim
  // proposes the same name.
  for (const claim of anchored) {
    const { condensed } = claim.item;
    const answer = await categorizeClaim(claim.item, activeTerms, ask, material);
    // Only failures that come back as values end up here. When ask throws, because the material
    // was deleted or the model stays away, the error passes through and ends the whole run.
    if ("failure" in answer) {
      stats.droppedNoCategory++;
      dropped.push(claim.item);
      log.warn(
        { materialId: material.materialId, claim: cutText(condensed, 40, ""), failure: answer.failure },
        "craft distill: claim categorization failed - dropping claim (material continues)",
      );
      continue;
    }
    // Only a proposal has a name. An answer with a termId has already been checked against the
    // active list and is used as it is.
    const { category, termId } = "name" in answer ? termProposedAs(answer.category, answer.name) : answer;
    // The category comes from the resolved term and not from the answer, since a proposed name may
    // lead to a term that was merged into another category.
    claims.push({ ...claim, category, termId, confidence: answer.confidence });
  }
  return { claims, proposedTerms: [...proposedTerms.values()], dropped };
}

interface ProposedTerm {
  category: CraftCardCategory;
  name: string;
  confidence: number;
}

/** Asks a second time when the first answer is of no use. */
export async function categorizeClaim(
  claim: CraftClaim,
  activeTerms: readonly CraftTerm[],
  ask: AskModel,
  material: Material,
): Promise<CraftKnownTermCategorization | ProposedTerm | { failure: string }> {
  const attempt = async (corrective: boolean) => {
    const reply = await ask({
      slot: "extraction",
      system: CATEGORIZATION_SYSTEM_PROMPT,
      user: buildCategorizationUserPrompt(claim, activeTerms, corrective, material),
      maxTokens: CATEGORIZATION_MAX_TOKENS,
    });
    if ("failure" in reply) return { failure: `归类调用失败：${reply.failure}` };
    // Refused before parsing, because the part that did arrive could still parse and pass for a
    // whole answer.
    if (reply.finishReason === "length") return { failure: "归类输出因 token 上限截断（finishReason=length）" };
    if (reply.text.trim() === "") return { failure: "归类返回空回复" };
    const answer = parseCategorizationResponse(reply.text);
    if (!answer) return { failure: "归类输出两次不可解析（整体拒收——不硬给归类）" };
    if ("name" in answer) return answer;
    // Id and category must match the same active term: a listed id under another category counts
    // as out of range.
    const isListed = activeTerms.some(
      ({ termId, category }) => termId === answer.termId && category === answer.category,
    );
    return isListed ? answer : { failure: `归类 termId 两次越界（${answer.termId} 不在 active 清单内）` };
  };

  const first = await attempt(false);
  // The first failure is discarded and only the second is returned, which is why the messages
  // above may speak of two tries.
  return "failure" in first ? attempt(true) : first;
}

export function parseCategorizationResponse(text: string): CraftKnownTermCategorization | ProposedTerm | undefined {
  const answer = parseJson(bracketSpan(text) ?? "");
  if (!isRecord(answer)) return undefined;
  // The presence of proposedTerm alone picks the schema, so a reply that holds both forms is read
  // as a proposal. A reply that fails its schema gives undefined.
  if (!("proposedTerm" in answer)) return craftKnownTermCategorizationSchema.safeParse(answer).data;
  const { data: proposal } = craftProposedTermCategorizationSchema.safeParse(answer);
  // Flattens the proposal: {"proposedTerm":{"category":"qingxu","name":"先抑后扬"},"confidence":0.7}
  // becomes category, name and confidence side by side.
  return proposal && { ...proposal.proposedTerm, confidence: proposal.confidence };
}
