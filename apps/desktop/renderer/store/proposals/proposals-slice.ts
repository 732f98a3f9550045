import type { AnsweredProposal, FieldPatchEntry, ProposalOrigin } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { withEntry } from "../keyed-records";

/** What became of all that agents have laid before the author, by conversation. */
export interface ProposalsSlice {
  answeredBySession: Record<string, readonly AnsweredProposal[]>;
  /** Changes of the plan that the author has accepted, and that are not stored yet. */
  acceptedPatchesBySession: Record<string, readonly FieldPatchEntry[]>;
  /** The calls that wrote the chapters which waited when the window opened, by episode or else by chapter. */
  chapterOrigins: Record<string, ProposalOrigin>;
  /** Nobody asks for those that came from no call. */
  noteAnswers(
    sessionId: string,
    proposals: readonly { origin?: ProposalOrigin }[],
    outcome: AnsweredProposal["outcome"],
  ): void;
  /** `stored` ends once the patches are written, or wait again. */
  followAccepted(sessionId: string, patches: readonly FieldPatchEntry[], stored: Promise<unknown>): Promise<void>;
}

export const createProposalsSlice: CreateSlice<ProposalsSlice> = (set, get) => ({
  answeredBySession: {},
  acceptedPatchesBySession: {},
  chapterOrigins: {},

  noteAnswers(sessionId, proposals, outcome) {
    const answers = proposals.flatMap(({ origin }) => (origin ? { origin, outcome } : []));
    if (answers.length === 0) return;
    set(({ answeredBySession: known }) => ({
      answeredBySession: { ...known, [sessionId]: [...(known[sessionId] ?? []), ...answers] },
    }));
  },

  async followAccepted(sessionId, patches, stored) {
    const change = (changed: (accepted: readonly FieldPatchEntry[]) => readonly FieldPatchEntry[]) =>
      set(({ acceptedPatchesBySession: known }) => {
        const accepted = changed(known[sessionId] ?? []);
        return { acceptedPatchesBySession: withEntry(known, sessionId, accepted.length > 0 ? accepted : null) };
      });
    change((accepted) => [...accepted, ...patches]);
    await stored;
    const waiting = get().pendingPatchBySession[sessionId]?.patch.patches ?? [];
    const applied = patches.filter((patch) => !waiting.some(({ id }) => id === patch.id));
    get().noteAnswers(sessionId, applied, "applied");
    change((accepted) => accepted.filter((patch) => !patches.includes(patch)));
  },
});
