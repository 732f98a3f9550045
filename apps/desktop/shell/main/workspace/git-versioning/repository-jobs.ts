import type { TextJob } from "../../ground/text-thread/text-job";
import { findChanges } from "./find-changes";
import { getCommitDiff, getFileAtCommit, listCommits, listLatestCommits } from "./history";
import { openRepository } from "./repository";
import { filesOfWork } from "./stage-changes";

const jobOf = <Args extends unknown[], Answer>(
  name: string,
  answer: (...args: Args) => Promise<Answer>,
): TextJob<Args, Answer> => ({
  name,
  async *answers(args) {
    yield await answer(...args);
  },
});

/** What is read of a repository. One that was made to do harm can hold its reader up for good, with a line or two. */
export const repositoryJobs = {
  listCommits: jobOf("versions of a project", listCommits),
  listLatestCommits: jobOf("latest versions of a project", listLatestCommits),
  getCommitDiff: jobOf("changes of a version", getCommitDiff),
  getFileAtCommit: jobOf("file of a version", getFileAtCommit),
  filesOfWork: jobOf("files beside the last version", async (dir: string) =>
    filesOfWork(await openRepository(dir), dir),
  ),
  findChanges: jobOf("changes of a folder", async (dir: string) => findChanges(await openRepository(dir), dir)),
};
