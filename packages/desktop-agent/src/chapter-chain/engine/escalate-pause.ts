import type { AcceptResult, ChainNodeDef, RunChainOptions, RunSnapshot } from "../../contracts/chapter-chain";

export interface ForcedEscalation {
  /** The last node of the loop; the run stops there. */
  def: ChainNodeDef;
  /** Where its verdict stands. */
  stateKey: string;
  /** Takes the place of the verdict. */
  artifact: Record<string, unknown>;
  isRoute: boolean;
  /** The line for `errors`. */
  error: string;
}

/** The engine overrules a loop's own verdict: whoever reads the record later finds an escalation with its reason. */
export async function forceEscalation(
  run: RunSnapshot,
  { def, stateKey, artifact, isRoute, error }: ForcedEscalation,
  options: RunChainOptions,
): Promise<void> {
  run.artifacts[stateKey] = artifact;
  emitVerdictOverwritten(run, options, def.id, stateKey);
  pushError(run, error);
  await enterEscalatePause(run, def, isRoute, options);
}

export function escalation(isRoute: boolean, reason: string): Record<string, unknown> {
  return isRoute ? { decision: "escalate_user", reason } : { verdict: "escalate", reason };
}

/** Stops for somebody else to decide. The chapter is made ready first, so that a yes can land it at once. */
export async function enterEscalatePause(
  run: RunSnapshot,
  def: ChainNodeDef,
  routeVocab: boolean,
  options: RunChainOptions,
): Promise<void> {
  if (routeVocab) prepareAcceptance(run, options);
  await options.onCheckpoint?.(def.checkpointStage ?? "verdict", run);
  run.status = "paused";
  run.escalatePause = true;
}

export function prepareAcceptance(run: RunSnapshot, { onAccept, nowISO = "" }: RunChainOptions): void {
  const result: AcceptResult | undefined = onAccept?.(run, { nowISO });
  if (result && "chapterId" in result) run.artifacts.chapter_accept = result;
}

export function emitVerdictOverwritten(
  run: RunSnapshot,
  options: RunChainOptions,
  nodeId: string,
  stateKey: string,
): void {
  options.onVerdictOverwritten?.(nodeId, run, { stateKey, artifact: run.artifacts[stateKey] });
}

export function pushError(run: RunSnapshot, message: string): void {
  run.errors ??= [];
  run.errors.push(message);
}
