import { normalizeProjectKey } from "@tessary/desktop-agent";
import git from "isomorphic-git";
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { Logger } from "../../ground/logging/process-logger";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { createWorkQueues } from "../../ground/work-queues";
import type { FileMoves } from "../local-history/move-into-place";
import { commitProject, headOf, type VersionAuthor } from "./commit-project";
import { createRepository, getGitRoot, isGitRepo, openRepository, type Repository } from "./repository";
import { createRepositoryReader } from "./repository-reader";
import { restoreFiles } from "./restore-files";
import { isChanged, stageChanges } from "./stage-changes";
import { switchBranch } from "./switch-branch";
import { assertAuthor, assertMessage, assertVersionId, assertVersionName } from "./version-name";

export interface GitVersioningNeeds {
  fileMoves: FileMoves;
  toolEvents: Pick<ToolEvents, "notifyGitChanged">;
  textThreads: Pick<TextThreads, "run">;
  log: Logger;
}

export type GitVersioning = ReturnType<typeof createGitVersioning>;

/**
 * The versions of a project as the author sees them: nodes on a timeline. Each is a commit of the git repository that
 * holds the project folder, so any git program can read them.
 */
export function createGitVersioning({ fileMoves, toolEvents, textThreads, log }: GitVersioningNeeds) {
  const { notifyGitChanged } = toolEvents;
  const reader = createRepositoryReader(textThreads);
  const enqueue = createWorkQueues();

  /** Two versions made at the same time would have one parent, and the first would vanish from the history. */
  const changing = async <Result>(dir: string, work: (repository: Repository) => Promise<Result>): Promise<Result> => {
    const root = await getGitRoot(dir);
    await reader.assertEnds(dir);
    return enqueue(normalizeProjectKey(root), async () => {
      fileMoves.finishInterruptedMoves(dir);
      return work(await openRepository(root));
    });
  };

  const stageAllChanges = async (repository: Repository, dir: string) =>
    stageChanges(repository, await reader.findChanges(dir));

  /** How many files of the project differ from its last version. */
  const statusCount = async (dir: string) => (await reader.filesOfWork(dir)).filter(isChanged).length;

  return {
    ...reader,
    isGitRepo,
    getGitRoot,
    statusCount,

    /** Puts a folder under version management, with what it already holds as the first version. */
    async initRepo(dir: string): Promise<{ initialized: boolean }> {
      if (await isGitRepo(dir)) return { initialized: false };
      const repository = await createRepository(dir);
      if (await stageAllChanges(repository, dir)) {
        await commitProject(repository, dir, "开启版本管理");
        notifyGitChanged();
      }
      return { initialized: true };
    },

    /** The first version of a new project. It never fails: a project can do without. */
    async commitProjectCreateNode(dir: string): Promise<{ committed: boolean }> {
      try {
        if (!(await isGitRepo(dir))) return { committed: false };
        return await changing(dir, async (repository) => {
          if ((await headOf(repository)) || !(await stageAllChanges(repository, dir))) return { committed: false };
          await commitProject(repository, dir, "项目创建");
          notifyGitChanged();
          return { committed: true };
        });
      } catch (err) {
        log.warn({ dir, err }, "git first node (项目创建) failed — project creation continues without it");
        return { committed: false };
      }
    },

    /**
     * Records everything as it is now, also when nothing changed since the last version. Agents record under a name of their
     * own, and may do so in another project than the open one.
     */
    createNode: (dir: string, message: string, tag?: string, agent?: VersionAuthor): Promise<{ oid: string }> =>
      changing(dir, async (repository) => {
        assertMessage(message);
        if (agent) assertAuthor(agent);
        if (tag) assertVersionName(tag, await git.listTags(repository));
        await stageAllChanges(repository, dir);
        const oid = await commitProject(repository, dir, message, agent);
        if (tag) await git.tag({ ...repository, ref: tag, object: oid });
        notifyGitChanged(agent && dir);
        return { oid };
      }),

    listBranches: async (dir: string): Promise<string[]> => git.listBranches(await openRepository(dir)),

    /** "HEAD" when a single version is checked out and not a branch. */
    currentBranch: async (dir: string): Promise<string> =>
      (await git.currentBranch(await openRepository(dir))) || "HEAD",

    createBranch: (dir: string, name: string, fromOid: string): Promise<void> =>
      changing(dir, async (repository) => {
        assertVersionName(name, await git.listBranches(repository));
        assertVersionId(fromOid);
        // The library takes no notice of a version that it does not find, and makes no branch.
        await git.readCommit({ ...repository, oid: fromOid });
        await git.branch({ ...repository, ref: name, object: fromOid });
      }),

    /** Refused while it would overwrite changes that are in no version yet. */
    checkoutBranch: (dir: string, name: string): Promise<void> =>
      changing(dir, async (repository) => {
        const branches = await git.listBranches(repository);
        if (!branches.includes(name)) throw new Error(`没有名为“${name}”的分支。`);
        await switchBranch(fileMoves, repository, dir, name);
        notifyGitChanged();
      }),

    /** Brings a version back as a new one, so that the history only grows. */
    restoreVersion: (dir: string, oid: string, message: string): Promise<{ oid: string }> =>
      changing(dir, async (repository) => {
        assertMessage(message);
        assertVersionId(oid);
        await restoreFiles(fileMoves, repository, dir, oid);
        const head = (await statusCount(dir)) === 0 ? await headOf(repository) : undefined;
        const restored = head ?? (await commitProject(repository, dir, message));
        notifyGitChanged();
        return { oid: restored };
      }),
  };
}
