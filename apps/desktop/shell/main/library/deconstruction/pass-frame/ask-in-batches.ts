import { checkDeconRunBoundary, stopIfCancelled } from "./open-pass";
import { PassStopped } from "./pass-result";
import { type DeconUnit, letWindowWork } from "./run-unit";

/** Up to here a unit is short enough to be asked again as a whole. */
const SHORT_UNIT_BATCHES = 10;

export interface BatchQuestions<Batch, Reply> {
  /** Tells whether a batch has been answered before: the prompt without any correction. */
  prompt(batch: Batch): string;
  /** Undefined when there is no reply that holds, and the unit goes on without one. */
  ask(batch: Batch, prompt: string): Promise<Reply | undefined>;
}

/**
 * The replies to all batches of a unit, in their order. A job that was cancelled or has gone stale pays for no further
 * batch. A paused one finishes a short unit; a long one stops, and later asks only for the replies that are missing.
 */
export async function askInBatches<Batch, Reply extends object>(
  unit: DeconUnit,
  batches: readonly Batch[],
  { prompt, ask }: BatchQuestions<Batch, Reply>,
): Promise<(Reply | undefined)[]> {
  const isLong = batches.length > SHORT_UNIT_BATCHES;
  const replies: (Reply | undefined)[] = [];
  for (const batch of batches) {
    await letWindowWork(unit.pass);
    const question = prompt(batch);
    const kept = isLong ? (unit.replies.get(question) as Reply | undefined) : undefined;
    if (kept) {
      replies.push(kept);
      continue;
    }
    stopUnlessWanted(unit, isLong);
    const reply = await ask(batch, question);
    if (isLong && reply) unit.replies.keep(question, reply);
    replies.push(reply);
  }
  return replies;
}

function stopUnlessWanted({ pass: { jobId, deps } }: DeconUnit, isLong: boolean): void {
  stopIfCancelled(deps);
  const end = checkDeconRunBoundary(deps.records.getDeconJob(jobId)?.status);
  if (end && (end.status !== "paused" || isLong)) throw new PassStopped(end);
}
