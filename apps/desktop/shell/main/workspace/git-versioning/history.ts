import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import type { ChangedFile, CommitRecord } from "@tessary/shared-contracts";
import git, { type ReadCommitResult } from "isomorphic-git";
import { isSystemPath, openRepository, type Repository } from "./repository";

/** The newest versions of all branches, newest first. There are at most `depth` from each branch. */
export async function listCommits(dir: string, depth: number): Promise<CommitRecord[]> {
  const repository = await openRepository(dir);
  const commits = new Map<string, CommitRecord>();
  const tags = await tagsByCommit(repository);
  for (const branch of await git.listBranches(repository)) {
    for (const commit of await historyOf(repository, branch, depth)) {
      const tag = tags.get(commit.oid);
      commits.set(commit.oid, { ...recordOf(commit), ...(tag !== undefined && { tag }) });
    }
  }
  return [...commits.values()].sort((a, b) => b.timestamp - a.timestamp);
}

/** The versions that led to the files as they are, newest first. */
export async function listLatestCommits(dir: string, depth: number): Promise<CommitRecord[]> {
  const commits = await git.log({ ...(await openRepository(dir)), depth });
  return commits.map(recordOf);
}

/** The files and folders that a version changed, compared with the one before it. */
export async function getCommitDiff(dir: string, oid: string): Promise<ChangedFile[]> {
  const repository = await openRepository(dir);
  const { commit } = await git.readCommit({ ...repository, oid });
  const [parent] = commit.parent;
  if (parent === undefined) {
    const files = await git.listFiles({ ...repository, ref: oid });
    return files.filter((filepath) => !isSystemPath(filepath)).map((filepath) => ({ filepath, status: "added" }));
  }
  return git.walk({
    ...repository,
    trees: [git.TREE({ ref: parent }), git.TREE({ ref: oid })],
    async map(filepath, [before, after]): Promise<ChangedFile | null | undefined> {
      if (filepath === ".") return undefined;
      // Equal folders hold equal files: null leaves them out.
      if (isSystemPath(filepath) || (await before?.oid()) === (await after?.oid())) return null;
      return { filepath, status: !before ? "added" : !after ? "deleted" : "modified" };
    },
  });
}

/** Null when the version has no such file. `filepath` begins at the root of the repository. */
export async function getFileAtCommit(dir: string, oid: string, filepath: string): Promise<string | null> {
  const repository = await openRepository(dir);
  try {
    const { blob } = await git.readBlob({ ...repository, oid, filepath });
    return decodeFileToUtf8(Buffer.from(blob));
  } catch {
    return null;
  }
}

function recordOf({ oid, commit: { parent: parents, message, author } }: ReadCommitResult): CommitRecord {
  return { oid, parents, message: message.trim(), author: author.name, timestamp: author.timestamp };
}

async function historyOf(repository: Repository, branch: string, depth: number) {
  try {
    return await git.log({ ...repository, ref: `refs/heads/${branch}`, depth });
  } catch {
    // One damaged branch does not hide the others.
    return [];
  }
}

async function tagsByCommit(repository: Repository): Promise<Map<string, string>> {
  const tags = new Map<string, string>();
  for (const tag of await git.listTags(repository)) {
    try {
      const named = await git.resolveRef({ ...repository, ref: `refs/tags/${tag}` });
      const { oid } = await git.readCommit({ ...repository, oid: named });
      tags.set(oid, tag);
    } catch {
      // It names something else than a version.
    }
  }
  return tags;
}
