import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";

/** One named step of a sequence such as the start. A list of them is read, and run, from top to bottom. */
export interface Step<Context> {
  name: string;
  /** Answering "stop" ends the sequence here. */
  run(context: Context): unknown;
  /** What the log says when the step fails and the sequence goes on. Without it a failure ends the sequence. */
  warning?: string;
  /** Started and left to itself: the steps after it do not wait. */
  background?: true;
}

/** Answers false when a step ended the sequence. */
export async function runSteps<Context>(steps: readonly Step<Context>[], context: Context, log: Logger) {
  for (const step of steps) {
    const outcome = runStep(step, context, log);
    if (step.background) continue;
    if ((await outcome) === "stop") return false;
  }
  return true;
}

/** Never fails when the step has a warning. */
export async function runStep<Context>(step: Step<Context>, context: Context, log: Logger): Promise<unknown> {
  try {
    return await step.run(context);
  } catch (error) {
    if (step.warning === undefined) throw error;
    log.warn({ err: errorMessage(error) }, step.warning);
  }
}
