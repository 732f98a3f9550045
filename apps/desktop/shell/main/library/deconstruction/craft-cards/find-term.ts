import type { CraftCardCategory, CraftTerm } from "@tessary/shared-contracts";
import type { CraftTerms } from "../../craft/terms";

/** Under which term the model files a claim. */
export type TermSelection =
  | { kind: "known"; category: CraftCardCategory; termId: string }
  | { kind: "proposed"; category: CraftCardCategory; name: string }
  /** The list that the model was given does not hold this id under this category. */
  | { kind: "unresolved-id"; category: CraftCardCategory; termId: string };

export interface ResolvedTerm {
  category: CraftCardCategory;
  termId: string;
  /** To be stored with the claim. */
  pendingTerm?: CraftTerm;
}

type StoredTerms = Pick<CraftTerms, "findCraftTermByName" | "resolveTermTombstone" | "proposedCraftTermId">;

const PROPOSED_NOTE = "拆书落卡归类提案（词表外命中，待人审核准/归并）";
const FALLBACK_NOTE = "拆书落卡归类降级提案（termId 清单外且库内无此词目，待人审核准/归并）";

/** `termHint` names the term that has to be made for an id that no term has. */
export function resolveDeconP6TermSelection(
  terms: StoredTerms,
  selection: TermSelection,
  termHint: string | undefined,
): ResolvedTerm {
  const { kind, category } = selection;
  if (kind === "known") return { category, termId: selection.termId };
  if (kind === "proposed") return resolveDeconP6Proposal(terms, category, selection.name, PROPOSED_NOTE);
  const term = terms.resolveTermTombstone(selection.termId);
  if (term) return { category: term.category, termId: term.termId };
  return resolveDeconP6Proposal(terms, category, termHint?.trim() || selection.termId, FALLBACK_NOTE);
}

/** A term of this name that was merged leads to the one that has taken its place. */
export function resolveDeconP6Proposal(
  terms: StoredTerms,
  category: CraftCardCategory,
  name: string,
  note: string,
): ResolvedTerm {
  const present = terms.findCraftTermByName(category, name);
  if (present) {
    const live = terms.resolveTermTombstone(present.termId) ?? present;
    return { category: live.category, termId: live.termId };
  }
  const termId = terms.proposedCraftTermId(category, name);
  return { category, termId, pendingTerm: { termId, category, name, status: "pending", mergedInto: null, note } };
}
