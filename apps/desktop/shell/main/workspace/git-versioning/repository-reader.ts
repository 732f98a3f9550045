import { type TextJob, TextLimitError } from "../../ground/text-thread/text-job";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { createWorkQueues } from "../../ground/work-queues";
import { repositoryJobs } from "./repository-jobs";

/** Nothing honest comes near it. */
const READING_LIMIT_MS = 60_000;

/** Reads repositories in a thread: whoever sent a project may have made its repository to hold up the application. */
export function createRepositoryReader(textThreads: Pick<TextThreads, "run">) {
  const enqueue = createWorkQueues();
  const unreadable = new Set<string>();
  const tried = new Set<string>();

  const reading =
    <Args extends [dir: string, ...more: unknown[]], Answer>(job: TextJob<Args, Answer>) =>
    (...args: Args): Promise<Answer> =>
      // One after the other, so that other texts always find a thread.
      enqueue("", async () => {
        const [dir] = args;
        if (unreadable.has(dir)) throw unreadableError();
        const read = () => textThreads.run(job, args, READING_LIMIT_MS);
        try {
          // Once more before the versions are blamed: a computer that stood still in between seems to have taken too long.
          return await read().catch((error) => {
            if (error instanceof TextLimitError) return read();
            throw error;
          });
        } catch (error) {
          if (error instanceof TextLimitError) {
            unreadable.add(dir);
            throw unreadableError();
          }
          // It ends, at least. Here it either fails with an error of its own class, or only the thread was to blame.
          for await (const answer of job.answers(args)) return answer;
          throw error;
        }
      });
  const filesOfWork = reading(repositoryJobs.filesOfWork);

  return {
    filesOfWork,
    findChanges: reading(repositoryJobs.findChanges),
    listCommits: reading(repositoryJobs.listCommits),
    listLatestCommits: reading(repositoryJobs.listLatestCommits),
    getCommitDiff: reading(repositoryJobs.getCommitDiff),
    getFileAtCommit: reading(repositoryJobs.getFileAtCommit),

    /** Before the main process itself works on a repository. What else is wrong with it is found by that work. */
    async assertEnds(dir: string): Promise<void> {
      if (tried.has(dir)) return;
      await filesOfWork(dir).catch((error: unknown) => {
        if (unreadable.has(dir)) throw error;
      });
      tried.add(dir);
    },
  };
}

const unreadableError = () =>
  new Error("这个项目的版本记录怎么也读不完，可能已损坏。写作不受影响，但不能保存或恢复版本。");
