import { useAppStore } from "../../store/use-app-store";
import { type DocumentProposal, EMPTY_PENDING_DIFFS, type PendingDiff } from "../records";
import styles from "./card.module.css";
import { WaitingPatchCard } from "./patch-card";

/** The patches of the conversation in view that wait for the author. Once answered they stand in the conversation. */
export function PendingPatchCards() {
  const sessionId = useAppStore((state) => state.agentSessionId) ?? "";
  const waiting = useAppStore((state) => state.pendingDiffsBySession[sessionId] ?? EMPTY_PENDING_DIFFS);
  const proposals = waiting.filter(isDocumentProposal);
  if (proposals.length === 0) return null;
  return (
    <div className={styles.pending}>
      {proposals.map((proposal) => (
        <WaitingPatchCard key={proposal.id} sessionId={sessionId} proposal={proposal} />
      ))}
    </div>
  );
}

const isDocumentProposal = (diff: PendingDiff): diff is DocumentProposal =>
  diff.kind === "setting" || diff.kind === "profile";
