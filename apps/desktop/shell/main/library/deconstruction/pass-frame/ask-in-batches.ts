import { checkDeconRunBoundary, stopIfCancelled } from "./open-pass";
import { PassStopped } from "./pass-result";
import { type DeconUnit, letWindowWork } from "./run-unit";

/** Up to here a unit is short enough to be finished. */
const SHORT_UNIT_BATCHES = 10;

/**
 * The answers to all batches of a unit, in their order. A job that was cancelled or has gone stale pays for no further
 * batch. A paused one finishes a short unit; a long one stops, and later asks only for the replies that are missing.
 */
export async function askInBatches<Batch, Reply>(
  unit: DeconUnit,
  batches: readonly Batch[],
  ask: (batch: Batch) => Promise<Reply>,
): Promise<Reply[]> {
  const answers: Reply[] = [];
  for (const [at, batch] of batches.entries()) {
    await letWindowWork(unit.pass);
    stopUnlessWanted(unit, batches.length > SHORT_UNIT_BATCHES);
    unit.atQuestion(at + 1, batches.length);
    answers.push(await ask(batch));
  }
  return answers;
}

function stopUnlessWanted({ pass: { jobId, deps } }: DeconUnit, isLong: boolean): void {
  stopIfCancelled(deps);
  const end = checkDeconRunBoundary(deps.records.getDeconJob(jobId)?.status);
  if (end && (end.status !== "paused" || isLong)) throw new PassStopped(end);
}
