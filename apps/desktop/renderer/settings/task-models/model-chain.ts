import type { ModelRef, SlotAssignment, SlotFallbackEntry } from "@tessary/shared-contracts";
import type { ThinkingPolicy } from "./thinking-choices";

/** A model of a slot, with the thinking value that is being typed for it: both move together. */
export interface ChainLink {
  choice: SlotFallbackEntry;
  draft?: string;
}

/** The models of a slot in the order in which they are tried, its own one first. */
export function chainOf(
  { fallbacks = [], ...own }: SlotAssignment,
  drafts: readonly (string | undefined)[],
): ChainLink[] {
  return [own, ...fallbacks].map((choice, at) => ({ choice, draft: drafts[at] }));
}

export const draftsOf = (chain: readonly ChainLink[]) => chain.map(({ draft }) => draft);

/** Undefined for a chain without models: then the system chooses. */
export function assignmentOf(chain: readonly ChainLink[]): SlotAssignment | undefined {
  const [own, ...fallbacks] = chain.map(({ choice }) => choice);
  return own && fallbacks.length > 0 ? { ...own, fallbacks } : own;
}

export const bareChoice = ({ keyId, modelId }: ModelRef): ChainLink => ({ choice: { keyId, modelId } });

export function withPolicy({ choice }: ChainLink, policy: ThinkingPolicy, draft?: string): ChainLink {
  const { thinking: _level, thinkingCustom: _custom, ...model } = choice;
  return { choice: { ...model, ...policy }, draft };
}

export function swapped(chain: readonly ChainLink[], at: number, other: number): ChainLink[] {
  const links = [...chain];
  const [one, two] = [links[at], links[other]];
  if (one && two) {
    links[at] = two;
    links[other] = one;
  }
  return links;
}
