import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { type TextJob, TextLimitError, type ThreadReply, type ThreadRequest } from "./text-job";

/** While one reads a long document, short work need not wait. */
const MOST_THREADS = 2;
/** Many times what the longest novel takes. */
const MEMORY_LIMIT_MB = 2048;
/** For each answer. Nothing honest comes near it, on the slowest machine. */
const TIME_LIMIT_MS = 120_000;
/** A thread at rest keeps the hundreds of megabytes that a long text took. After this time a new one takes its place. */
const RENEWAL_MS = 10_000;

export type TextThreads = ReturnType<typeof createTextThreads>;

/**
 * Threads for work on texts. They stay warm: starting one and loading its program takes longer than most jobs. `program`
 * is the built file that calls `serveTextJobs`; without it every job fails.
 */
export function createTextThreads(program: string) {
  const idle: Worker[] = [];
  const waiting: ((thread: Worker) => void)[] = [];
  /** Those that have read texts since they started. */
  const worn = new WeakSet<Worker>();
  let count = 0;
  let renewal: NodeJS.Timeout | undefined;

  const start = (): Worker => {
    const thread = new Worker(program, { resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB } });
    // The end of the application does not wait for it.
    thread.unref();
    // Whoever waits for an answer hears of the error. One that nobody hears would end the application.
    thread.on("error", () => undefined);
    thread.on("exit", () => {
      const place = idle.indexOf(thread);
      if (place === -1) return;
      idle.splice(place, 1);
      count--;
    });
    return thread;
  };

  const takeThread = async (): Promise<Worker> => {
    const thread = idle.pop();
    if (thread) return thread;
    if (count === MOST_THREADS) return new Promise((resolve) => waiting.push(resolve));
    const started = start();
    count++;
    return started;
  };

  const giveBack = (thread: Worker) => {
    const next = waiting.shift();
    if (next) next(thread);
    else idle.push(thread);
    if (!worn.has(thread)) return;
    clearTimeout(renewal);
    renewal = setTimeout(renewIdle, RENEWAL_MS).unref();
  };

  const renewIdle = () => {
    for (const thread of idle.splice(0)) {
      if (worn.has(thread)) {
        void thread.terminate();
        count--;
      } else idle.push(thread);
    }
    if (count > 0) return;
    idle.push(start());
    count++;
  };

  const replace = (thread: Worker) => {
    void thread.terminate();
    count--;
    const next = waiting.shift();
    if (!next) return;
    count++;
    next(start());
  };

  async function* answers<Input, Answer>(
    { name, isLight }: TextJob<Input, Answer>,
    input: Input,
    limitMs = TIME_LIMIT_MS,
  ): AsyncGenerator<Answer, void> {
    const thread = await takeThread();
    if (!isLight) worn.add(thread);
    let isAtRest = false;
    const ask = async (request: ThreadRequest): Promise<ThreadReply> => {
      isAtRest = false;
      const reply = await askThread(thread, request, limitMs);
      isAtRest = true;
      return reply;
    };
    try {
      let reply = await ask({ job: name, input });
      for (; reply !== "done"; reply = await ask("next")) {
        if ("limit" in reply) throw new TextLimitError(reply.limit);
        if ("error" in reply) throw reply.error;
        yield reply.answer as Answer;
      }
    } finally {
      if (isAtRest) giveBack(thread);
      else replace(thread);
    }
  }

  return {
    answers,

    /** Lets the first thread load its program before there is work for it. */
    warmUp(): void {
      if (count > 0) return;
      idle.push(start());
      count++;
    },

    /** For a job with a single answer. */
    async run<Input, Answer>(job: TextJob<Input, Answer>, input: Input, limitMs?: number): Promise<Answer> {
      for await (const answer of answers(job, input, limitMs)) return answer;
      throw new Error(`The job "${job.name}" gave no answer`);
    },
  };
}

async function askThread(thread: Worker, request: ThreadRequest, limitMs: number): Promise<ThreadReply> {
  const limit = AbortSignal.timeout(limitMs);
  thread.postMessage(request);
  try {
    const [reply] = await once(thread, "message", { signal: limit });
    return reply;
  } catch (error) {
    if (limit.aborted) throw new TextLimitError(`The text took over ${limitMs / 1000} s`);
    if ((error as NodeJS.ErrnoException).code !== "ERR_WORKER_OUT_OF_MEMORY") throw error;
    throw new TextLimitError(`The text took over ${MEMORY_LIMIT_MB} MB of memory`);
  }
}
