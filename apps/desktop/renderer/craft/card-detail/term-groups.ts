import type { CraftTerm } from "@tessary/shared-contracts";

export interface TermGroup {
  category: CraftTerm["category"];
  terms: CraftTerm[];
}

/** The terms that a card can have, by category: the active ones, and the card's own whatever became of it. */
export function termGroups(terms: readonly CraftTerm[], ownTermId: string): TermGroup[] {
  const active = terms.filter(({ status }) => status === "active");
  const own = terms.find(({ termId, status }) => termId === ownTermId && status !== "active");
  const groups: TermGroup[] = [];
  for (const term of own ? [...active, own] : active) {
    const last = groups.at(-1);
    if (last?.category === term.category) last.terms.push(term);
    else groups.push({ category: term.category, terms: [term] });
  }
  return groups;
}
