/*
 * Walks a chain of nodes by position over one mutable run record, until the chain ends or the
 * record's status is no longer "running". A step may open a loop lap, checks that the node's
 * artifacts are there, runs the node and files its result. It then goes back to the loop's first
 * node, or asks the author where the node has a checkpoint and moves on. Completed, paused,
 * blocked and failed runs are returned; an abort leaves by a throw that carries the same record.
 */
import { randomUUID } from "node:crypto";
import { errorMessage, isAbortError, recordOf } from "@tessary/shared-contracts";
import { SUPPLEMENTED_KEY } from "../../chapter-runs/chain-start";
import type {
  ChainAborted,
  ChainNodeDef,
  ChapterChain,
  CheckpointStage,
  NodeResult,
  RunChainOptions,
  RunSnapshot,
} from "../../contracts/chapter-chain";
import { logger } from "../../runs/logger";
import { endLap, enterLap, mainKeyOf, type OpenLoop, openLoops } from "./chain-loops";
import { prepareAcceptance, pushError } from "./escalate-pause";
import { readLoopVerdict } from "./loop-verdict";

export class ChainAbortedError extends Error implements ChainAborted {
  override readonly name = "AbortError";

  /**
   * The snapshot is the live record of the run, not a copy.
   */
  constructor(readonly snapshot: RunSnapshot) {
    super("chain run aborted");
  }
}

/** One call of the engine. */
interface Walk {
  options: RunChainOptions;
  run: RunSnapshot;
  loops: readonly OpenLoop[];
  sessionId: string;
  signal: AbortSignal;
  /** Where the author was last asked. */
  lastStage?: CheckpointStage;
}

/**
 * Runs the nodes in order, one at a time. The record is one object from start to end: nodes write into its artifacts,
 * and whoever was handed it at a checkpoint sees how the run went on.
 */
export const runChain: ChapterChain["runChain"] = async (options, { sessionContext, signal }) => {
  const loops = openLoops(options);
  const run = newRun(options, sessionContext.projectPath);
  const walk: Walk = { options, run, loops, sessionId: sessionContext.id, signal };
  // No checkpoint has been asked at this point, so an abort here is logged but nothing is handed
  // over for storing.
  stopIfAborted(walk);

  const { chain } = options;
  // Resuming starts at the first gap: with nodes a, b, c and a, c completed, it starts at b and
  // later runs c again. With all completed, the position is the chain's length and no node runs.
  const firstOpen = chain.findIndex(({ id }) => !run.completedNodes.includes(id));
  let position = firstOpen === -1 ? chain.length : firstOpen;
  openFrom(walk, position);
  // Has to come before the loop: if the author pauses here, the loop below never starts.
  await supplementFinalCheckpoint(walk, chain.slice(0, position));
  for (let def = chain[position]; def && run.status === "running"; def = chain[position]) {
    // The signal is looked at between nodes; a node at work can end the run early by throwing an
    // abort error, see runNode.
    stopIfAborted(walk);
    position = await takeStep(walk, def, position);
  }
  return endRun(walk);
};

/**
 * Repeated ids are dropped. The artifacts are copied one level deep: new keys stay out of the
 * caller's object, but nested values are shared with it.
 */
function newRun({ initialArtifacts, resumedCompletedNodes }: RunChainOptions, projectPath: string): RunSnapshot {
  return {
    runId: randomUUID(),
    status: "running",
    currentNodeId: null,
    projectPath,
    completedNodes: [...new Set(resumedCompletedNodes)],
    pendingNodes: [],
    artifacts: { ...initialArtifacts },
    errors: [],
  };
}

/** Those that an earlier lap has completed run again too: whoever goes on with the record later must not skip them. */
function openFrom({ run, options }: Walk, position: number): void {
  run.pendingNodes = options.chain.slice(position).map(({ id }) => id);
}

/** An escalation stops the run without asking for the author's last word on the text. Going on makes up for it. */
async function supplementFinalCheckpoint(walk: Walk, skipped: readonly ChainNodeDef[]): Promise<void> {
  const { run, options } = walk;
  const final = skipped.find(({ checkpointStage }) => isFinalStage(checkpointStage));
  if (!final?.checkpointStage || !options.onCheckpoint) return;
  if (recordOf(run.artifacts.route_decision)?.decision !== "escalate_user") return;
  if (Object.hasOwn(run.artifacts, SUPPLEMENTED_KEY)) return;
  // Set before asking, so that the record handed over already bears the mark and a resumed run
  // does not ask a second time.
  run.artifacts[SUPPLEMENTED_KEY] = true;
  // A pause keeps this id in the record, from which resolveCheckpointStage can find the stage
  // again.
  run.currentNodeId = final.id;
  await askAuthor(walk, final.checkpointStage);
}

/** Runs one node and says where the run goes on. */
async function takeStep(walk: Walk, def: ChainNodeDef, position: number): Promise<number> {
  const { run, loops, options } = walk;
  run.currentNodeId = def.id;

  const entered = loops.find(({ first }) => first === position);
  if (entered) await enterLap(run, entered, options);
  // Entering the lap has ended the run, so the whole loop is left out of the pending nodes: for a
  // loop from 2 to 4 they begin at 5.
  if (entered && isStopped(run)) openFrom(walk, entered.last + 1);
  // The position returned for a stopped run is not used again, as the loop in runChain ends on the
  // status. A blocked node is never announced by onNodeBegin.
  if (isStopped(run) || isBlocked(walk, def)) return position;
  options.onNodeBegin?.(run);

  const result = await runNode(walk, def);
  if (!isKept(walk, def, result)) return position;

  const ended = loops.find(({ last }) => last === position);
  const verdict = ended && readLoopVerdict(result.artifact);
  if (ended && verdict) {
    // True means another lap: the loop's nodes become pending again, though they stay in
    // completedNodes.
    if (await endLap(run, ended, result, verdict, options)) {
      openFrom(walk, ended.first);
      return ended.first;
    }
    if (isStopped(run)) return position;
  }
  const { checkpointStage: stage } = def;
  // A text whose verdict is not "accept" is not put to the author as final;
  // supplementFinalCheckpoint can ask later, when an escalated run is resumed.
  const isOpenVerdict = verdict && verdict.kind !== "accept" && isFinalStage(stage);
  if (stage && !isOpenVerdict) await askAuthor(walk, stage);
  // Also returned after a pause: the node is already completed, so a resumed run starts behind it.
  return position + 1;
}

function isStopped({ status }: RunSnapshot): boolean {
  return status !== "running";
}

function isFinalStage(stage: CheckpointStage | undefined): boolean {
  return stage === "final" || stage === "verdict";
}

async function askAuthor(walk: Walk, stage: CheckpointStage): Promise<void> {
  // Remembered before the wait, as an abort hands the record over under the last stage asked.
  walk.lastStage = stage;
  const decision = await walk.options.onCheckpoint?.(stage, walk.run);
  if (decision?.action === "pause") walk.run.status = "paused";
}

function isBlocked({ run, options }: Walk, { id, node }: ChainNodeDef): boolean {
  // Only the key has to exist; a value of null or undefined does not block the node.
  const missing = node.contract.requiredArtifactKeys.filter((key) => !Object.hasOwn(run.artifacts, key));
  if (missing.length === 0) return false;
  run.status = "blocked";
  const message = `node "${id}" blocked: missing required artifacts [${missing.join(", ")}]`;
  pushError(run, message);
  try {
    options.onNodeBlocked?.(id, message);
  } catch (error) {
    logger.debug(
      { err: errorMessage(error) },
      "runChain: onNodeBlocked emit failed (ignored — blocked flow continues)",
    );
  }
  options.onNodeDone?.(id, "blocked");
  return true;
}

async function runNode(walk: Walk, { id, node }: ChainNodeDef): Promise<NodeResult> {
  const { run, options } = walk;
  try {
    // The await is needed: without it a rejected promise would pass by the catch below.
    return await node.run({ requirement: options.requirement, run });
  } catch (error) {
    // Never returns, so an abort does not become an error artifact.
    if (isAbortError(error)) abortRun(walk);
    return {
      stateKey: mainKeyOf(node),
      artifact: { error: true, nodeId: id, message: `threw: ${errorMessage(error)}` },
    };
  }
}

/** False when the result is an error, with which the run ends. */
function isKept({ run, options }: Walk, { id }: ChainNodeDef, { stateKey, artifact }: NodeResult): boolean {
  // Error artifacts are stored too, and replace what an earlier lap left under the key.
  run.artifacts[stateKey] = artifact;
  if (isErrorArtifact(artifact)) {
    run.status = "error";
    pushError(run, `node "${id}" error: ${recordOf(artifact)?.message ?? "unknown error"}`);
    options.onNodeDone?.(id, "error");
    return false;
  }
  // A later lap completes the same node again, hence the check against duplicates. A failed node
  // does not get this far and stays pending.
  if (!run.completedNodes.includes(id)) run.completedNodes.push(id);
  run.pendingNodes = run.pendingNodes.filter((pending) => pending !== id);
  options.onNodeDone?.(id, "done");
  return true;
}

export function isErrorArtifact(artifact: unknown): boolean {
  return recordOf(artifact)?.error === true;
}

function endRun({ run, options }: Walk): RunSnapshot {
  // Returned as it is, because the current node tells where the run paused.
  if (run.status === "paused") return run;
  if (run.status === "running") {
    run.status = "completed";
    if (recordOf(run.artifacts.route_decision)?.decision === "accept_as_truth") prepareAcceptance(run, options);
  }
  run.currentNodeId = null;
  return run;
}

function stopIfAborted(walk: Walk): void {
  if (walk.signal.aborted) abortRun(walk);
}

function abortRun({ run, options, sessionId, lastStage }: Walk): never {
  // Set first, so that the record handed over for storing already says "aborted".
  run.status = "aborted";
  emitAbortCheckpoint(run, lastStage, options, sessionId);
  throw new ChainAbortedError(run);
}

/** Has the record stored, so that the run can go on later. Nobody waits for it: the author wants the run to end now. */
export function emitAbortCheckpoint(
  run: RunSnapshot,
  lastStage: CheckpointStage | undefined,
  options: RunChainOptions,
  sessionId: string,
): void {
  const { projectPath, currentNodeId } = run;
  logger.info(
    { sessionId, projectPath, currentNodeId, lastStage },
    "chapter chain aborted — emitting checkpoint for resume",
  );
  if (!lastStage) return;
  // The decision is ignored, and a rejection is only logged, since the abort error is thrown
  // without waiting for it.
  options.onCheckpoint?.(lastStage, run).catch((error: unknown) => {
    logger.warn({ sessionId, err: errorMessage(error) }, "chapter chain aborted: its record could not be stored");
  });
}

/** The stage a run paused at, from the node it paused at. */
export function resolveCheckpointStage(
  chain: readonly ChainNodeDef[],
  nodeId: string | null,
): CheckpointStage | undefined {
  return chain.find(({ id }) => id === nodeId)?.checkpointStage;
}
