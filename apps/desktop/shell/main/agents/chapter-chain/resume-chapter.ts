/*
 * Takes up a chapter run that paused for the author and continues, redoes, stops or gives it up. A
 * decision is validated, given the project folder and matched to the session's snapshot, from
 * which the chain then goes on. Text that the author has finally accepted is written before the
 * chain runs again; otherwise the chain's summary settles afterwards what is kept. Setting changes
 * and a report to the leader come last. A map of the runs at work, shared by all requests, holds
 * each session to one decision at a time and lets a stop reach the work.
 */
import {
  CHAIN_ID_KEY,
  type ChainRunOptions,
  type ChainRunSummary,
  completeStory,
  correctedTextOf,
  createAcceptBuilder,
  deriveCheckpointPolicy,
  findWaitingChapter,
  isFinalReviewToCome,
  isTextSettled,
  normalizeProjectKey,
  type RunSnapshot,
  refuseWaitingChapter,
} from "@tessary/desktop-agent";
import {
  type AgentSession,
  type ChapterAcceptance,
  chapterBriefSchema,
  chapterToWrite,
  errorMessage,
  givenFields,
  isRecord,
  type ResumeChapterChainInput,
  recordOf,
  resumeChapterChainInputSchema,
  validationIssues,
} from "@tessary/shared-contracts";
import { whileHoldingFolder } from "../agent/project-run";
import {
  type ChapterRun,
  chapterRunBusy,
  loadProjectForRun,
  makeChainEventSender,
  pathRejection,
  projectBusy,
  type RefusedRun,
  refuse,
  runChain,
  tellRunEnded,
} from "./chapter-run";
import { handleEscalateAutoTrust } from "./escalation-trust";
import { leaderReportOf } from "./leader-report";
import { forgetFinishedRun, landedText, landText, persistChapterAcceptIfNeeded } from "./persist-accepted";
import { RUN_SESSION_AGENT, type RunChapterNeeds } from "./run-chapter";
import { type StorySyncFeedbackNeeds, stageStorySyncFeedback } from "./story-sync-feedback";

export type ResumeChapterNeeds = RunChapterNeeds & StorySyncFeedbackNeeds;

/**
 * A summary means that the chain ran, a refusal that the decision was not carried out. An aborted
 * answer can still hold errors, namely when no paused run was there to give up.
 */
type Resumed = ChainRunSummary | RefusedRun | { status: "aborted"; errors: string[]; correctedDraft?: string };

const TAG = "tessary:resume-chapter-chain";
const NOTHING_TO_RESUME = "no paused chain to resume (chainSnapshot absent)";
const PLANNER = "brief-compiler-node";
const PLAN_REVIEWER = "brief-reviewer-node";
const WRITER = "draft-writer-agent";
const GUARD = "revision-guard-agent";
const ROUTE = "route-agent";

/** Carries the author's decision to a chapter run that waits for it. */
export function createResumeChapter(needs: ResumeChapterNeeds) {
  const { agentHost, allowedPaths, log } = needs;
  /**
   * The runs at work, by session, with what stops them. A second decision on the same one would write before the runtime
   * could refuse it.
   */
  const resuming = new Map<string, AbortController>();

  return async (input: unknown): Promise<Resumed> => {
    const request = resumeChapterChainInputSchema.safeParse(input);
    if (!request.success) return refuse(...validationIssues(request.error));
    const { projectPath, sessionId, action } = request.data;
    const rejection = pathRejection(allowedPaths, projectPath);
    if (rejection) return refuse(rejection);
    const atWork = resuming.get(sessionId);
    // A stop gets the same answer whether or not a run is at work. An abort takes this way only
    // while one is; for a run that waits, it goes on below and clears the snapshot.
    if (action === "stop" || (action === "abort" && atWork)) {
      atWork?.abort();
      return { status: "aborted", errors: [] };
    }
    if (action === "abort") return abort(needs, request.data);
    if (atWork) return refuse(chapterRunBusy(sessionId));

    // A stop can arrive while the folder is still being obtained, before the work has a controller
    // of its own. This one fills the place until then. Nothing is awaited between the busy check
    // and the entry in the map, so two decisions on one session cannot both get through.
    const beforeWork = new AbortController();
    resuming.set(sessionId, beforeWork);
    try {
      return await whileHoldingFolder<Resumed, Resumed>(
        agentHost,
        { projectPath, sessionId },
        {
          work: () =>
            agentHost.whileProjectStands(projectPath, (stop) => {
              // Hands on a stop that came early. After the next line, later stops reach the
              // controller that the work listens to.
              if (beforeWork.signal.aborted) stop.abort();
              resuming.set(sessionId, stop);
              return decide(needs, request.data, stop.signal);
            }),
          refuse(held) {
            log.info({ projectPath, heldBy: held.sessionId }, "chapter resume rejected: another run in this project");
            return refuse(projectBusy(held));
          },
        },
      );
    } finally {
      // Runs after a refusal or an error too. An entry left behind would make the session look
      // busy to every later decision.
      resuming.delete(sessionId);
    }
  };
}

/**
 * The session's run, if it is the one that the author has decided on, and of this project: chapters of different projects
 * have the same ids.
 */
function findRun(
  { agentHost }: ResumeChapterNeeds,
  { projectPath, sessionId, chainId }: ResumeChapterChainInput,
): RunSnapshot | undefined {
  // A request without a `chainId` matches whatever run the session holds. With one, the ids must
  // be equal: a decision on chain `a` finds nothing once the snapshot belongs to chain `b`, so a
  // late answer cannot hit a newer run.
  const record = agentHost.getAgentRuntime().getChainSnapshot(sessionId);
  const isOther = chainId !== undefined && record?.artifacts?.[CHAIN_ID_KEY] !== chainId;
  const isHere = record && normalizeProjectKey(record.projectPath) === normalizeProjectKey(projectPath);
  return isHere && !isOther ? record : undefined;
}

/**
 * The episode id is taken from the run before its snapshot is cleared, since it is needed
 * afterwards to find the waiting chapter. When nothing was cleared, the function returns before it
 * touches a waiting text or tells the window that a run has ended.
 */
function abort(needs: ResumeChapterNeeds, input: ResumeChapterChainInput): Resumed {
  const { projectPath, sessionId } = input;
  const runtime = needs.agentHost.getAgentRuntime();
  const run = findRun(needs, input);
  const episodeId = run && episodeOf(run).episodeId;
  const isCleared = run !== undefined && runtime.clearChainSnapshot(sessionId);
  needs.log.info({ projectPath, sessionId, isCleared }, "chapter chain aborted by the author");
  if (!isCleared) return { status: "aborted", errors: ["no paused chain to abort (chainSnapshot absent)"] };
  const waiting = episodeId ? findWaitingChapter(projectPath, { chapterId: episodeId, episodeId }) : undefined;
  const kept = waiting && refuseWaitingChapter(projectPath, waiting);
  tellRunEnded(makeChainEventSender(needs.channels, sessionId, projectPath), "aborted");
  return { status: "aborted", errors: [], ...kept };
}

/**
 * The brief is passed on unchecked, because it comes from stored artifacts. `decide` parses it and
 * goes on without one if it does not fit the schema.
 */
function episodeOf({ artifacts }: RunSnapshot): { episodeId: string; brief: unknown } {
  const { episodeId, brief } = recordOf(artifacts.chapter_brief_input) ?? {};
  return { episodeId: typeof episodeId === "string" ? episodeId : "", brief };
}

/**
 * Makes sure that the run can be taken up before anything is changed: it must exist and have a
 * usable form, no other run may hold the project, and the project must load. Only then is the
 * `ChapterRun` put together that the later steps share.
 */
async function decide(needs: ResumeChapterNeeds, input: ResumeChapterChainInput, stop: AbortSignal): Promise<Resumed> {
  const { agentHost, log } = needs;
  const { projectPath, sessionId, action, chapterId } = input;
  const runtime = agentHost.getAgentRuntime();
  const record = findRun(needs, input);
  // The snapshot's form is checked at run time in spite of its type. A completed run has nothing
  // left to continue or accept, but it can still be redone.
  const isUsable = record && Array.isArray(record.completedNodes) && isRecord(record.artifacts);
  if (!isUsable || (action !== "redo" && record.status === "completed")) {
    log.warn({ projectPath, sessionId, action, status: record?.status }, "chapter resume: nothing to go on with");
    return refuse(NOTHING_TO_RESUME);
  }
  const holder = runtime.getActiveChapterRun(projectPath);
  // The waiting run may itself be the project's active one, which is no obstacle as long as it is
  // not running. A run of another session blocks the decision even while it only waits.
  if (holder && (holder.isRunning || holder.sessionId !== sessionId)) return refuse(chapterRunBusy(holder.sessionId));
  const loaded = await loadProjectForRun(needs, projectPath);
  if ("refusal" in loaded) return refuse(loaded.refusal);
  // A redo or an edited draft still has work to do on a settled text, and a run whose own text has
  // landed may go on. In the remaining case the snapshot is out of date, so it is cleared and
  // later requests no longer find it.
  if (action !== "redo" && !input.editedDraft && !landedText(record) && isTextSettled(record)) {
    log.info({ projectPath, sessionId, action }, "chapter resume: the text was decided on elsewhere");
    runtime.clearChainSnapshot(sessionId);
    return refuse(NOTHING_TO_RESUME);
  }

  await completeStory(record);
  const { episodeId, brief } = episodeOf(record);
  const session = runtime.getSession(sessionId, projectPath);
  const { document } = loaded;
  // A chapter can be renamed or deleted while its run waits. Then the episode tells where the text belongs.
  const directChapterId = chapterToWrite(document, episodeId, chapterId).chapterId;
  // A session that cannot be found counts as being in `suggest` mode. The acceptance builder is
  // made once here and kept on the run, because later steps read from it where the text belongs
  // and why it was skipped.
  const run: ChapterRun = {
    runtime,
    sessionId,
    projectPath,
    brief: chapterBriefSchema.safeParse(brief).data,
    policy: deriveCheckpointPolicy(session?.permissionMode ?? "suggest"),
    acceptance: createAcceptBuilder({ document, episodeId, directChapterId }),
    emitChainEvent: makeChainEventSender(needs.channels, sessionId, projectPath),
    stop,
    tag: TAG,
  };
  // Only in auto mode does the chain get a means to write the text while it runs. It is set after
  // the object is built because the callback needs the finished `run`.
  if (session?.permissionMode === "auto") run.landText = (text) => landText(needs, run, text);
  try {
    return await goOn(needs, run, record, session, input);
  } catch (error) {
    const err = errorMessage(error);
    log.error({ projectPath, sessionId, err }, "chapter chain resume failed");
    tellRunEnded(run.emitChainEvent, "error");
    return refuse(`chapter chain resume failed: ${err}`);
  }
}

/**
 * The order matters: the author's correction is stored first, then an accepted text is written,
 * and only then does the chain run. What is left to persist, the clean-up and the setting changes
 * follow from its summary.
 */
async function goOn(
  needs: ResumeChapterNeeds,
  run: ChapterRun,
  record: RunSnapshot,
  session: AgentSession | undefined,
  input: ResumeChapterChainInput,
): Promise<ChainRunSummary> {
  const { log } = needs;
  const { runtime, sessionId, projectPath, stop, policy } = run;
  const { action } = input;
  const isAtFinalStage = !record.escalatePause && record.currentNodeId === ROUTE;
  // `accept` is final acceptance at whatever node the run paused, `continue` only at the last
  // stage. For example, `continue` with `draft-writer-agent` as the current node gives false, and
  // the chain goes on to judge the text itself.
  const isFinalAccept = action === "accept" || (action === "continue" && isAtFinalStage);
  // At an earlier pause the chain still has to judge the text.
  const isDecidedByAuthor = isFinalAccept && !record.pendingNodes.includes(ROUTE);

  // A draft sent with the decision wins over a correction kept with the run. A redo ignores the
  // kept one and uses only what the request brings.
  const editedDraft = input.editedDraft ?? (action === "redo" ? undefined : correctedTextOf(record));
  if (editedDraft) runtime.correctWaitingText(projectPath, { sessionId, text: editedDraft });
  // While a final review is still to come, the text is not written ahead of the chain; persisting
  // it is left to the step after the run.
  const isLast = isDecidedByAuthor && !isFinalReviewToCome(record, policy);
  const landed = isLast ? await landAcceptedText(needs, run, record) : undefined;
  if (landed && "errors" in landed) return landed;

  let summary = await runChain(run, {}, resumeOptions(record, input));
  let isTrusted = isDecidedByAuthor;
  // Automatic trust is consulted only when the chain leaves the decision to the user and the
  // author has not already made it. An `accept` from there counts like the author's own in the
  // steps below.
  if (summary.routeDecision?.decision === "escalate_user" && !isDecidedByAuthor && !stop.aborted) {
    const escalation = await handleEscalateAutoTrust(log, run, summary);
    summary = escalation.summary;
    isTrusted = escalation.action === "accept";
  }
  // The text was written before the chain ran, so its acceptance is put into the summary by hand.
  // The steps below and the caller then see it as persisted.
  if (landed) Object.assign(summary, { chapter_accept: landed, chapterPersisted: true });
  // After a stop nothing more is persisted, cleaned up or staged. A text that landed before the
  // run stays written and is reported in the summary.
  if (stop.aborted) return summary;

  const isRunSession = session?.agentName === RUN_SESSION_AGENT;
  const permissionMode = session?.permissionMode ?? "suggest";
  const isDirect = permissionMode === "auto" || isTrusted || isRunSession;
  if (!landed) {
    await persistChapterAcceptIfNeeded(needs, run, summary, { mode: isDirect ? "direct" : "review", isTrusted });
  }
  forgetFinishedRun(run, summary);

  await applyStorySyncOnResume(needs, run, summary, { isTrusted, permissionMode });
  const { status, chapter_accept: accepted, chapterPersisted } = summary;
  const { reason: skipReason } = run.acceptance.skipped;
  const outcome = { status, hasCandidate: accepted !== undefined, chapterPersisted, skipReason, permissionMode };
  log.info({ projectPath, sessionId, action, ...outcome }, "chapter chain resumed");
  if (status === "completed" && session && !isRunSession) reportToLeader(needs, run, summary);
  return summary;
}

/**
 * The accepted text is safe before a model is asked again. When it cannot be written, it goes on waiting; the answer says
 * why.
 */
async function landAcceptedText(
  needs: ResumeChapterNeeds,
  run: ChapterRun,
  record: RunSnapshot,
): Promise<RefusedRun | ChapterAcceptance> {
  if (run.stop.aborted) return refuse("aborted");
  // A run that still waits with a text ends when that text is decided on.
  record.status = "running";
  try {
    return await landText(needs, run, record);
  } catch (error) {
    // Takes back the `running` set above, so the run waits again and the author can decide once
    // more.
    record.status = "paused";
    const err = errorMessage(error);
    needs.log.warn({ projectPath: run.projectPath, err }, "accepted chapter could not be written");
    return refuse(err);
  }
}

/**
 * A redo at `brief-reviewer-node` starts again from `brief-compiler-node`, and at any other node
 * from `draft-writer-agent`. With `guardOverride` nothing is rewritten: `redoFrom` stays undefined
 * and the redo is addressed to `revision-guard-agent`.
 */
function resumeOptions(
  record: RunSnapshot,
  { action, feedback, revisionIntent, guardOverride }: ResumeChapterChainInput,
): Pick<ChainRunOptions, "resume" | "redo"> {
  if (action !== "redo") return { resume: { fromSnapshot: true } };
  const rewritten = record.currentNodeId === PLAN_REVIEWER ? PLANNER : WRITER;
  const redoFrom = guardOverride ? undefined : rewritten;
  return {
    resume: givenFields({ fromSnapshot: true, redoFrom }),
    redo: givenFields({ nodeId: redoFrom ?? GUARD, feedback, revisionIntent, guardOverride }),
  };
}

/** What the accepted chapter changes in the settings. A text that nobody has accepted changes nothing. */
async function applyStorySyncOnResume(
  needs: ResumeChapterNeeds,
  { projectPath, sessionId, stop, acceptance }: ChapterRun,
  summary: ChainRunSummary,
  { isTrusted, permissionMode }: { isTrusted: boolean; permissionMode: AgentSession["permissionMode"] },
): Promise<void> {
  const { storySync, status, routeDecision, chapter_accept: accepted } = summary;
  const isAccepted = routeDecision?.decision === "accept_as_truth" || isTrusted;
  if (!storySync?.patches.length || status !== "completed" || !isAccepted) return;
  const { runId, patches } = storySync;
  // The place where the text was accepted comes first, then the chapter found when the run was
  // taken up. The id noted by the extraction is the last resort, as the chapter may have been
  // renamed or deleted while the run waited.
  const chapterId = accepted?.chapterId ?? acceptance.place.directChapterId ?? storySync.chapterId;
  const feedback = { runId, patches, chapterId, projectPath, sessionId, permissionMode, stop };
  Object.assign(summary, await stageStorySyncFeedback(needs, feedback));
}

/** The author does not wait for it. */
function reportToLeader({ log }: ResumeChapterNeeds, run: ChapterRun, summary: ChainRunSummary): void {
  // The promise is not awaited, so its failure has to be caught here; no caller could catch it.
  const { runtime, sessionId, acceptance } = run;
  runtime
    .notifyLeaderChainCompleted(sessionId, leaderReportOf(summary, acceptance))
    .catch((err) => log.warn({ sessionId, err }, "leader was not told of the finished chapter"));
}
