import { types } from "node:util";
import { parentPort } from "node:worker_threads";
import { errorMessage } from "@tessary/shared-contracts";
import { type TextJob, TextLimitError, type ThreadReply, type ThreadRequest } from "./text-job";

/** The thread's side: answers one job at a time. A new job puts an end to one that was left before its last answer. */
export function serveTextJobs(jobs: readonly TextJob<never, unknown>[]): void {
  let remaining: AsyncGenerator<unknown> | undefined;

  const replyTo = async (request: ThreadRequest): Promise<ThreadReply> => {
    try {
      if (request !== "next") remaining = answersOf(jobs, request.job, request.input);
      const next = await remaining?.next();
      return !next || next.done ? "done" : { answer: next.value };
    } catch (error) {
      // No class gets from one thread to another, and errors that a library made by hand arrive without their message.
      if (error instanceof TextLimitError) return { limit: error.message };
      return { error: types.isNativeError(error) ? error : new Error(errorMessage(error)) };
    }
  };
  parentPort?.on("message", async (request: ThreadRequest) => parentPort?.postMessage(await replyTo(request)));
}

async function* answersOf(jobs: readonly TextJob<never, unknown>[], name: string, input: unknown) {
  const job = jobs.find((known) => known.name === name);
  if (!job) throw new Error(`The thread does not know the job "${name}"`);
  yield* job.answers(input as never);
}
