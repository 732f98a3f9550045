/*
 * Condenses a session into a summary, its last messages and the workflow state, and turns a stored
 * condensation into a forked session. Taking a snapshot here stores nothing; listing and restoring
 * read the records kept for the source's project. Snapshots and plain compaction go through the
 * same helper, so both summaries also tell where a skill stopped. Restoring leaves the source's
 * messages alone and hands the kept ones to the fork.
 */
import type {
  AgentSession,
  CompactedHistory,
  ContinuationSnapshot,
  SerializedSkillRunState,
  SessionMessage,
} from "@tessary/shared-contracts";
import { attachChild } from "../child-agents/child-sessions";
import { compactConversation } from "../context/hard-cut";
import type { LiveWorkflowState } from "../contracts/continuation";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import { requireCachedSession } from "../sessions/cached-session";
import { loadContinuationById, loadContinuations } from "../sessions/continuation-files";
import { createSession, persistSession } from "../sessions/session-store";
import { serializeSkillRunState } from "../skills/skill-run-state";

type Continuations = Pick<
  WorkflowRuntime,
  | "listContinuations"
  | "restoreContinuation"
  | "compactSession"
  | "createContinuationSnapshot"
  | "restoreContinuationSnapshot"
>;

/** Points of a conversation from which a fork can go on. */
export function createContinuations(): Continuations {
  return {
    compactSession: (sessionId, preserveLast, skillRunState) =>
      compactedHistoryOf(requireCachedSession(sessionId), skillRunState, preserveLast),

    createContinuationSnapshot: (sessionId, workflowState) =>
      continuationSnapshotOf(requireCachedSession(sessionId), workflowState),

    restoreContinuationSnapshot: ({ sessionId, compacted: { summary, tail }, workflowState }) => {
      // Merely flattens the snapshot: no session is looked up or created, unlike in
      // restoreContinuation.
      return { sessionId, summary, tail, workflowState };
    },

    listContinuations(sessionId) {
      const { projectPath } = requireCachedSession(sessionId);
      return loadContinuations(projectPath, sessionId).map(({ snapshot, continuationId, createdAt }) => {
        const { compacted, workflowState } = snapshot;
        return { continuationId, sessionId, createdAt, summary: compacted.summary, workflowState };
      });
    },

    restoreContinuation(sessionId, continuationId) {
      const source = requireCachedSession(sessionId);
      const record = loadContinuationById(source.projectPath, sessionId, continuationId);
      if (!record) throw new Error("continuation not found");
      const { compacted, workflowState } = record.snapshot;
      const { summary, tail } = compacted;
      const session = forkFrom(source, tail, workflowState.skillRunState);
      // The tail in the answer is taken from the fork, whose messages have lost their tool
      // activity, so it can differ from the stored one.
      return { sourceSessionId: sessionId, continuationId, session, summary, tail: session.messages, workflowState };
    },
  };
}

/** Where the session and its skill stand now. */
export function continuationSnapshotOf(session: AgentSession, workflowState: LiveWorkflowState): ContinuationSnapshot {
  // The live run state is taken out so that the serialized one can take its place; without a run
  // the key is missing altogether.
  const { skillRunState, ...state } = workflowState;
  return {
    sessionId: session.id,
    compacted: compactedHistoryOf(session, skillRunState),
    workflowState: { ...state, ...(skillRunState && { skillRunState: serializeSkillRunState(skillRunState) }) },
  };
}

function compactedHistoryOf(
  { id: sessionId, messages }: AgentSession,
  skillRunState?: SerializedSkillRunState,
  preserveLast?: number,
): CompactedHistory {
  // A missing preserveLast is passed on as undefined, which leaves the number of kept messages to
  // compactConversation.
  const compacted = compactConversation({ sessionId, messages, preserveLast });
  return { ...compacted, summary: mergeConversationSummaryWithRunState(compacted, skillRunState) };
}

/** Whoever goes on from the summary also learns where the skill stopped. */
export function mergeConversationSummaryWithRunState(
  { summary }: Pick<CompactedHistory, "summary">,
  state?: SerializedSkillRunState,
): string {
  if (!state) return summary;
  // Unset values and an empty list of nodes turn falsy and are filtered out, so no label stands
  // without a value. A run of outline at node ask, with nothing completed or pending, adds two
  // lines: "Resumable skill: outline" and "Current node: ask".
  return [
    summary.trim(),
    state.skill && `Resumable skill: ${state.skill}`,
    state.currentNodeId && `Current node: ${state.currentNodeId}`,
    state.completedNodeIds.length > 0 && `Completed nodes: ${state.completedNodeIds.join(", ")}`,
    state.pendingUserAction && `Pending user action: ${state.pendingUserAction.type}`,
  ]
    .filter(Boolean)
    .join("\n");
}

/** A conversation of its own that begins with the given messages. The source keeps its own and learns of the fork. */
function forkFrom(
  source: AgentSession,
  tail: readonly SessionMessage[],
  skillRunState?: SerializedSkillRunState,
): AgentSession {
  const { agentName, projectPath, permissionMode, id: parentId } = source;
  // Undefined when the source has no messages; the fork is then not attached to it below.
  const branchFromMessageId = source.messages.at(-1)?.id;
  const fork = createSession({
    agentName,
    projectPath,
    permissionMode,
    parentId,
    branchFromMessageId,
    sessionRole: "fork",
    messages: tail.map(withoutToolActivity),
  });
  // createSession is not given the run state, so it is set afterwards and needs a persist of its
  // own.
  if (skillRunState) {
    fork.skillRunState = skillRunState;
    persistSession(fork);
  }
  if (branchFromMessageId !== undefined) attachChild(source, fork.id);
  return fork;
}

/** The calls and results belong to a run that the fork never had. */
function withoutToolActivity({ id, role, content, createdAt, kind }: SessionMessage): SessionMessage {
  // Builds a new message field by field, so the source's stays untouched and whatever is not named
  // here is left behind. A role other than user or tool turns into assistant.
  const knownRole = role === "user" || role === "tool" ? role : "assistant";
  return { id, role: knownRole, content, createdAt, ...(kind !== undefined && { kind }) };
}
