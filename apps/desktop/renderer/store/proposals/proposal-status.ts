import type { AnsweredProposal, ProposalOrigin } from "@tessary/shared-contracts";
import type { AppState } from "../app-store";

export type ProposalStatus = "waiting" | AnsweredProposal["outcome"];

type Proposals = Pick<AppState, "pendingPatchBySession" | "pendingDiffsBySession" | "answeredBySession">;

/** What became of what a call has proposed. Of several, one that waits comes first, then one that was applied. */
export function proposalStatus(
  state: Proposals,
  sessionId: string,
  origin: ProposalOrigin,
): ProposalStatus | undefined {
  const key = keyOf(origin);
  const isOwn = (proposal: { origin?: ProposalOrigin }) => proposal.origin && keyOf(proposal.origin) === key;
  const waits =
    state.pendingPatchBySession[sessionId]?.patch.patches.some(isOwn) ||
    state.pendingDiffsBySession[sessionId]?.some(isOwn);
  return waits ? "waiting" : outcomesOf(state.answeredBySession[sessionId] ?? NONE).get(key);
}

const keyOf = ({ messageId, callId }: ProposalOrigin): string => `${messageId} ${callId}`;

const NONE: readonly AnsweredProposal[] = [];
const known = new WeakMap<readonly AnsweredProposal[], ReadonlyMap<string, AnsweredProposal["outcome"]>>();

/** Read once for each list: every card of a long conversation asks at every change of the store. */
function outcomesOf(answered: readonly AnsweredProposal[]) {
  const outcomes =
    known.get(answered) ??
    new Map(answered.toSorted(appliedLast).map(({ origin, outcome }) => [keyOf(origin), outcome]));
  known.set(answered, outcomes);
  return outcomes;
}

const appliedLast = (one: AnsweredProposal, other: AnsweredProposal): number =>
  Number(one.outcome === "applied") - Number(other.outcome === "applied");
