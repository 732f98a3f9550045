/*
 * Starts, resumes and redoes chapter runs, letting one run at a time into a project. A call first
 * takes the project's guard, then works out its starting point from the stored record, and then
 * walks the chain inside a child session that is dispatched for it. Checkpoints store the live
 * record under the parent session's id, keep texts that wait for the author and decide on pauses.
 * When the walk ends, the record stored at that moment decides whether the guard stays held. A
 * broken-off redo therefore has to put the former pause back before the guard is told.
 */
import { randomUUID } from "node:crypto";
import {
  type AgentSession,
  type ChainPauseKind,
  errorMessage,
  isAbortError,
  isFilledText,
  type PlannedChapter,
  recordOf,
  recordsIn,
  textIn,
} from "@tessary/shared-contracts";
import {
  CHAIN_ID_KEY,
  type ChainAborted,
  type ChainLoop,
  type ChainRunOptions,
  type ChainRunSummary,
  type ChapterChain,
  type CheckpointStage,
  type RunChainOptions,
  type RunSnapshot,
} from "../contracts/chapter-chain";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import { normalizeProjectKey } from "../files/project-key";
import { resolveTaskModel } from "../model-calls/task-slots";
import { logger } from "../runs/logger";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { getSession } from "../sessions/session-store";
import { createChainReporter } from "./chain-events";
import { releaseActiveChainGuardForSession, takeChainGuard } from "./chain-guard";
import { onBackgroundLane, requireChapterChain } from "./chain-parts";
import { type ChainStart, goesOnWithStoredRun, prepareChainStart } from "./chain-start";
import { createRunKeeper } from "./run-keeper";
import { draftTextOf, findRunText, keepRunText, noteReadBack } from "./waiting-text";

/** The refusal's error text begins with it. */
export const CHAIN_RUN_ACTIVE_ERROR_PREFIX = "chain_run_active";

/**
 * `from` and `through` name the first and last node of a stretch that may be repeated, and `cap`
 * limits the repeats. `loopsOf` may lower a cap for one run.
 */
export const CHAPTER_CHAIN_LOOPS: readonly ChainLoop[] = [
  // The plan, until its reviewer lets it pass.
  { from: "brief-compiler-node", through: "brief-reviewer-node", cap: 2 },
  // The text, until the route judge does.
  { from: "revision-optimizer-node", through: "route-agent", cap: 3 },
];

/** Once the author has had a passage refined, they hear what reviewers wish, instead of getting another chapter. */
function loopsOf({ redo }: ChainRunOptions): readonly ChainLoop[] {
  // A redo with feedback alone keeps both caps, 2 and 3. With a revision intent or a guard
  // override the route loop gets 0 while the planning loop keeps 2. The changed loop is a copy, so
  // the shared constant stays as it is for later runs.
  if (!redo?.revisionIntent && !redo?.guardOverride) return CHAPTER_CHAIN_LOOPS;
  return CHAPTER_CHAIN_LOOPS.map((loop) => (loop.through === "route-agent" ? { ...loop, cap: 0 } : loop));
}

/** The one way to start a chapter run, to go on with a paused one and to redo a part of it. */
export function createChainRunner(parts: RuntimeParts): WorkflowRuntime["runChapterChain"] {
  // Nothing is awaited before the guard is taken, so two calls made at the same time cannot both
  // find the project free.
  return async (parentSessionId, initialArtifacts, options = {}) => {
    const chain = requireChapterChain(parts);
    const parent = getSession(parentSessionId);
    const former = parts.runState.getChainSnapshot(parentSessionId);
    // A copied project has the same sessions. What waits in the other one goes on from its disk, as after a restart.
    if (parent && former && normalizeProjectKey(former.projectPath) !== normalizeProjectKey(parent.projectPath)) {
      releaseActiveChainGuardForSession(parentSessionId);
      parts.runState.clearChainSnapshot(parentSessionId);
    }
    // Without a parent session there is no project to guard; `guard` is then undefined and the
    // `finally` below skips it.
    const guard = parent && takeChainGuard(parent.projectPath, parentSessionId, goesOnWithStoredRun(options));
    if (guard && "heldBy" in guard) {
      const { heldBy } = guard;
      logger.info(
        { heldBy },
        "chapter chain rejected: another chain already active in this project (chain_run_active)",
      );
      // A refusal resolves with an error summary instead of rejecting, and leaves the holder's
      // record and guard untouched.
      return { status: "error", errors: [`${CHAIN_RUN_ACTIVE_ERROR_PREFIX}|heldBy=${heldBy}`] };
    }

    // A fresh run must not find the old record. Clearing it only after the guard was granted means
    // that a refused call destroys nothing.
    if (!goesOnWithStoredRun(options)) parts.runState.clearChainSnapshot(parentSessionId);
    try {
      const start = prepareChainStart(
        chain,
        options,
        initialArtifacts,
        parts.runState.getChainSnapshot(parentSessionId),
      );
      // The spread comes last, so an id already among the artifacts wins: a resumed run keeps its
      // own, and only a run without one gets a new UUID.
      start.artifacts = { [CHAIN_ID_KEY]: randomUUID(), ...start.artifacts };
      // `complete` takes the place of a model's answer, so the prompt stays empty. Its result can
      // only be text, which is why the summary travels as JSON; fields that are undefined get lost
      // on the way.
      const { result } = await parts.subagents.dispatch({
        parentSessionId,
        role: "chapter-chain",
        prompt: "",
        complete: async ({ session }) => {
          const summary = await walkChain({ parts, chain, parentSessionId, session, options, start });
          return { content: JSON.stringify(summary) };
        },
      });
      return JSON.parse(result.content);
    } finally {
      // Runs after a throw as well. It asks the stored record, not the summary: a redo that failed
      // returns "error" or "aborted", yet its restored pause must go on holding the project.
      guard?.runEnded(parts.runState.getChainSnapshot(parentSessionId)?.status === "paused");
    }
  };
}

/**
 * What one run's helpers share. Records are stored under `parentSessionId`, whereas model calls
 * are made for `session`.
 */
interface ChainCall {
  parts: RuntimeParts;
  chain: ChapterChain;
  parentSessionId: string;
  /** The chain's own. */
  session: AgentSession;
  options: ChainRunOptions;
  start: ChainStart;
}

function plannedChapter({
  chapter_brief_input,
  episode_outlines,
}: ChainStart["artifacts"]): PlannedChapter | undefined {
  // The title comes from the outline with the same id: "e7" picks the outline whose id is "e7".
  // Without a filled id there is no chapter to name.
  const episodeId = recordOf(chapter_brief_input)?.episodeId;
  if (!isFilledText(episodeId)) return undefined;
  return { episodeId, title: textIn(recordsIn(episode_outlines).find(({ id }) => id === episodeId)?.title) };
}

async function walkChain(call: ChainCall): Promise<ChainRunSummary> {
  const { parts, chain, parentSessionId, session, options, start } = call;
  // A caller without an abort signal gets one that never fires, so nodes and engine can rely on
  // having one.
  const { requirement = "", abort: signal = new AbortController().signal, onAccept, emitChainEvent } = options;
  const keeper = createRunKeeper(session.projectPath, parentSessionId);
  // Undefined when nobody listens. The keeper still gets the records then, but no events.
  const reporter =
    emitChainEvent &&
    createChainReporter(
      chain,
      parentSessionId,
      (event) => {
        keeper.tell(event);
        emitChainEvent(event);
      },
      plannedChapter(start.artifacts),
    );
  const nodes = chain.createChapterChainNodes({
    generate: onBackgroundLane(parts.generate, session.id),
    resolveSlot: resolveTaskModel,
    session,
    signal,
    ...reporter?.nodeCallbacks,
  });
  const stageOf = (run: RunSnapshot) => chain.resolveCheckpointStage(nodes, run.currentNodeId);

  // Read before the chain starts, because its checkpoints store the new run under the same
  // session.
  const former = parts.runState.getChainSnapshot(parentSessionId);
  /** A redo that came to nothing leaves the author where they were. */
  function putBack(): void {
    // Only a redo gets its former pause back. After that the pause is announced again, so an
    // aborted redo ends with "aborted" followed by "paused".
    if (options.redo && former?.status === "paused") parts.runState.setChainSnapshot(parentSessionId, former);
    const stored = parts.runState.getChainSnapshot(parentSessionId);
    if (stored?.status !== "paused") return;
    reporter?.runEnded("paused", deriveSentinelPauseKind(stored, stageOf(stored)));
    keeper.keep(stored);
  }

  const { artifacts: initialArtifacts, completedNodes: resumedCompletedNodes } = start;
  for (const nodeId of resumedCompletedNodes ?? []) reporter?.engineCallbacks.onNodeDone(nodeId, "done");
  const texts = createTextKeeping(call);
  let summary: ChainRunSummary | undefined;
  try {
    const run = await chain.runChain(
      {
        chain: nodes,
        initialArtifacts,
        requirement,
        loops: loopsOf(options),
        resumedCompletedNodes,
        onCheckpoint: createCheckpointStep(call, texts.keep),
        // The record is written down before the node works, so an interruption during it finds the
        // state up to that point.
        onNodeBegin(run) {
          keeper.keep(run);
          texts.noteWaiting(run);
        },
        ...reporter?.engineCallbacks,
        ...(onAccept && { onAccept, nowISO: options.nowISO ?? new Date().toISOString() }),
      },
      { sessionContext: session, signal },
    );
    if (run.status === "completed") {
      noteReadBack(run);
      // Behind the last checkpoint nothing stores the record any more: it would wait for the author for ever.
      const stored = parts.runState.getChainSnapshot(parentSessionId);
      if (stored) stored.status = "completed";
    }
    if (run.status === "error") texts.keepUnjudged(run);
    const stage = stageOf(run);
    reporter?.runEnded(run.status, deriveSentinelPauseKind(run, stage));
    keeper.keep(run);
    // An escalation can happen at a stage too, but the summary names a stage only for a pause that
    // the checkpoint policy asked for.
    const pausedStage = run.status === "paused" && !run.escalatePause ? stage : undefined;
    summary = { ...chain.summarizeRunSnapshot(run, pausedStage && { pausedStage }), ...texts.whatBecame(run) };
    return summary;
  } catch (error) {
    // Other errors reach the caller, after the `finally` has tried to restore the pause.
    if (!isChainAborted(error)) throw error;
    const { snapshot: run } = error;
    const reason = signal.reason && errorMessage(signal.reason);
    logger.warn({ nodeId: run.currentNodeId, stage: stageOf(run), reason }, "chapter chain aborted");
    texts.keepUnjudged(run);
    reporter?.runEnded(run.status);
    keeper.keep(run);
    // `summary` stays unset on purpose of the check below: an abort counts there as a run that
    // came to nothing.
    return chain.summarizeRunSnapshot(run);
  } finally {
    // A run that paused, completed or reports `derivationStale` has a result that must stand. An
    // error, an abort or a throw leads to `putBack`.
    const { status, derivationStale } = summary ?? {};
    if (status !== "paused" && status !== "completed" && !derivationStale) putBack();
  }
}

/** What the author is asked for, when the run waits for them. */
export function deriveSentinelPauseKind(
  { status, escalatePause }: RunSnapshot,
  stage: CheckpointStage | undefined,
): ChainPauseKind | undefined {
  // Escalation goes before the stage: an escalated pause at "final" gives "escalate", a plain one
  // at "verdict" gives "final", and one at "draft" stays "draft".
  if (status !== "paused") return undefined;
  if (escalatePause) return "escalate";
  return stage === "verdict" ? "final" : stage;
}

/** Whatever the run writes waits for the author, unless it is what the run has begun with. */
function createTextKeeping({ parentSessionId: sessionId, options, start }: ChainCall) {
  const { onAccept } = options;
  // One that the program has ended under may never have been offered.
  let known = options.resume?.run ? "" : draftTextOf(start.artifacts);
  let replaced: Pick<ChainRunSummary, "correctedDraft"> = {};
  let hasWaited = false;
  function keep(run: RunSnapshot): void {
    const text = draftTextOf(run.artifacts);
    // Several checkpoints can see the same text. If the run began with A, A is skipped, a later B
    // is kept once, and B at the next checkpoint is skipped again.
    if (!text || text === known) return;
    known = text;
    replaced = { ...replaced, ...keepRunText(run, { sessionId, onAccept }) };
  }
  return {
    keep,
    /** The run has broken off. Its text is written and paid for, but never takes the place of one that waits. */
    keepUnjudged(run: RunSnapshot): void {
      if (!findRunText(run)) keep(run);
    },
    noteWaiting(run: RunSnapshot): void {
      // Stays true once set, since the text may have stopped waiting by the time the run ends.
      hasWaited ||= findRunText(run) !== undefined;
    },
    whatBecame(run: RunSnapshot): Pick<ChainRunSummary, "correctedDraft" | "isSettled"> {
      // Settled means that a text was seen waiting when some node began and none waits after
      // completion. A run in which nothing ever waited does not claim it.
      const isSettled = run.status === "completed" && hasWaited && findRunText(run) === undefined;
      return { ...replaced, ...(isSettled && { isSettled }) };
    },
  };
}

function createCheckpointStep(
  { parts, chain, parentSessionId, session, options }: ChainCall,
  keepText: (run: RunSnapshot) => void,
) {
  let archivedDraft: unknown;

  async function archiveDraft({ artifacts }: RunSnapshot): Promise<void> {
    const draft = artifacts["draft.initial"];
    // Compares the object, not its text: a rewritten draft is archived again even if it reads the
    // same.
    if (!draft || draft === archivedDraft) return;
    const text = recordOf(draft)?.text;
    const episodeId = recordOf(artifacts.chapter_brief_input)?.episodeId;
    const file = await chain.writeDraftCheckpointArchive(
      session.projectPath,
      isFilledText(episodeId) ? episodeId : "",
      isFilledText(text) ? text : "",
    );
    // The draft is remembered only once a file exists, so the next draft checkpoint tries again
    // after a miss.
    if (file === undefined) return;
    archivedDraft = draft;
    logger.info({ episodeId, file }, "chapter draft archived");
  }

  const onCheckpoint: RunChainOptions["onCheckpoint"] = async (stage, run) => {
    // Before anything waits: an aborted run reports its end without waiting for this. And the record itself, not a copy:
    // the chain marks the pause in it after this has answered.
    parts.runState.setChainSnapshot(parentSessionId, run);
    const { status, currentNodeId } = run;
    logger.debug({ sessionId: parentSessionId, stage, status, currentNodeId }, "chain checkpoint persisted");
    if (stage === "draft") await archiveDraft(run);
    const decision = chain.decideCheckpointPause(stage, run, options.mode);
    const isJudged = stage === "final" || stage === "verdict";
    // An aborted run keeps no text here and reports no acceptance; `walkChain` saves its text
    // through `keepUnjudged`.
    if (status === "aborted") return decision;
    // Judged text is kept even if the run goes straight on, but a mere draft only when the run
    // stops for it.
    if (isJudged || decision.action === "pause") keepText(run);
    const isAccepted = recordOf(run.artifacts.route_decision)?.decision === "accept_as_truth";
    // Awaited, so the chain goes no further until the acceptance has been dealt with. A pause
    // leaves it out even if the verdict is to accept.
    if (isJudged && isAccepted && decision.action === "continue") await options.onTextAccepted?.(run);
    return decision;
  };
  return onCheckpoint;
}

function isChainAborted(error: unknown): error is ChainAborted {
  // Both conditions count: an abort error without a record has nothing to summarize and is thrown
  // on.
  return isAbortError(error) && recordOf(error)?.snapshot !== undefined;
}
