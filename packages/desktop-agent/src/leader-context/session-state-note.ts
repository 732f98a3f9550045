/*
 * Gathers the state of project and session, renders it as text and adds it to the conversation as
 * a user-role message of its own kind. The loaders' findings go through takeStock into one
 * SessionState, buildSessionStateSnapshot turns that into text, and the text is stripped of frame
 * tags before the frame is put around it. A hash kept in the session's context state and the last
 * note still behind the summary decide together whether anything is added. The session is
 * persisted when a note was added, not when the old one still holds.
 */
import { createHash, randomUUID } from "node:crypto";
import type { AgentSession } from "@tessary/shared-contracts";
import { syncActiveBatchStamp } from "../batch-records/message-stamp";
import { findBrokenOffRun, listFinishedChapters } from "../chapter-candidates/kept-runs";
import { createDefaultContextState, messagesBehindSummary } from "../context/context-state";
import { addMessage, persistSession } from "../sessions/session-store";
import { loadAuthorProfileForLeader } from "./author-profile";
import { loadBgPendingResultsForLeader } from "./background-results";
import { loadMentionSignalsForLeader } from "./mention-signals";
import {
  loadArcCoverageForLeader,
  loadManuscriptForLeader,
  loadNamesForLeader,
  loadOpenDecisionsForLeader,
  loadPipelineStageForLeader,
  loadSettingCoverageForLeader,
  loadStaleFieldsForLeader,
  loadStructureIssuesForLeader,
} from "./project-loaders";
import type { SessionState } from "./session-state";
import { buildSessionStateSnapshot } from "./state-snapshot";

/**
 * Tells the leader how project and session stand, unless the last note that it still gets to see says so already.
 */
export async function appendSessionStateNote(session: AgentSession): Promise<void> {
  // Filtering has to come before framing: run over the finished content, it would replace the
  // note's own tags as well.
  const snapshot = filterStateTags(buildSessionStateSnapshot(await takeStock(session)));
  const hash = createHash("sha256").update(snapshot).digest("hex");
  const content = [
    "[session state note — system-injected status, not user input]",
    '<session_state readonly="true">',
    snapshot,
    "</session_state>",
  ].join("\n");

  // A note that the summary has swallowed is out of the leader's sight. It isn't found here, so
  // the same state is told again even though its hash still matches.
  const lastNote = messagesBehindSummary(session.messages, session.contextState).findLast(
    ({ kind }) => kind === "session_state_note",
  );
  // The hash covers the snapshot alone, the content also the frame. An unchanged snapshot in a
  // differently worded frame is therefore sent again.
  if (session.contextState?.lastSessionStateNoteHash === hash && lastNote?.content === content) return;
  addMessage(session.id, {
    id: randomUUID(),
    role: "user",
    kind: "session_state_note",
    content,
    createdAt: Date.now(),
  });
  const contextState = session.contextState ?? createDefaultContextState();
  session.contextState = { ...contextState, lastSessionStateNoteHash: hash };
  persistSession(session);
}

/**
 * The loaders run one after the other, and a null from them becomes an absent field, which the
 * sections read as "could not be looked for". The author profile is handed on as it is, since null
 * has a meaning of its own there.
 */
async function takeStock(session: AgentSession): Promise<SessionState> {
  const { id, projectPath } = session;
  const structure = await loadStructureIssuesForLeader(projectPath);
  const stale = await loadStaleFieldsForLeader(projectPath);
  const coverage = await loadSettingCoverageForLeader(projectPath);
  const decisions = await loadOpenDecisionsForLeader(projectPath);
  const manuscript = (await loadManuscriptForLeader(projectPath)) ?? undefined;
  // These stay ids until the end, because the skipped and next chapters are matched by episode id;
  // nameOf turns them into names only in the returned state.
  const waiting = listFinishedChapters(projectPath).map(({ data }) => data.episodeId ?? data.chapterId);
  const brokenOff = findBrokenOffRun(projectPath)?.episodeId;
  // Names are needed for waiting and broken-off chapters alone, so without either the load is
  // spared. An id that has no name stands for itself.
  const names = waiting.length > 0 || brokenOff ? await loadNamesForLeader(projectPath) : null;
  const nameOf = (episodeId: string) => names?.get(episodeId) ?? episodeId;
  // Without a manuscript isNextWaiting is true even if nothing waits. That does no harm, as
  // waitingChapterSection returns before reading it when the list is empty.
  return {
    session,
    structureIssues: structure?.top,
    structureIssuesTotal: structure?.total,
    staleFields: stale?.staleFields,
    staleTotal: stale?.total,
    settingCoverage: coverage?.top,
    settingCoverageTotal: coverage?.total,
    characterCardCount: coverage?.characterCardCount,
    openDecisions: decisions?.top,
    openDecisionsTotal: decisions?.total,
    arcCoverage: (await loadArcCoverageForLeader(projectPath)) ?? undefined,
    pipelineStage: (await loadPipelineStageForLeader(projectPath)) ?? undefined,
    manuscript: manuscript && {
      ...manuscript,
      skipped: manuscript.skipped.filter(({ episodeId }) => !waiting.includes(episodeId)),
    },
    waitingChapters: waiting.map(nameOf),
    isNextWaiting: !manuscript || waiting.includes(manuscript.next?.episodeId ?? ""),
    brokenOffChapter: brokenOff && nameOf(brokenOff),
    authorProfile: await loadAuthorProfileForLeader(),
    mentionSignals: await loadMentionSignalsForLeader(projectPath),
    bgPendingResults: loadBgPendingResultsForLeader(id) ?? undefined,
    activeBatch: syncActiveBatchStamp(projectPath, id),
  };
}

/** The story's own text must not open or close the note's frame. */
function filterStateTags(snapshot: string): string {
  // Matches opening and closing tags with whatever attributes they carry: both `<session_state
  // readonly="true">` and `</session_state>` become `[filtered-tag]`.
  return snapshot.replace(/<\/?session_state[^>]*>/g, "[filtered-tag]");
}
