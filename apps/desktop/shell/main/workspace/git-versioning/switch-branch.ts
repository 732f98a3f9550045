import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import git, { type WalkerEntry } from "isomorphic-git";
import { type FileMoves, REPOSITORY_MOVES, type Workshop } from "../local-history/move-into-place";
import type { Move } from "../local-history/notes-of-intent";
import { gitFiles } from "./git-files";
import { assertSameKind, type FileChange, recordChanges, stateOf, withPreparedFiles } from "./prepare-files";
import { documentOf, isSystemPath, type Repository, scopeOf } from "./repository";

interface BranchChange extends FileChange {
  /** The file holds something that neither branch has. */
  isUnsaved: boolean;
  /** When that was looked at. */
  state: string;
}

/**
 * Gives the whole repository the files of another branch. What the author changed in files that are the same on both
 * branches goes along. The note of which branch is in use, and the index, take their places together with the files: a
 * crash leaves everything on one branch.
 */
export async function switchBranch(
  fileMoves: FileMoves,
  repository: Repository,
  projectDir: string,
  branch: string,
): Promise<void> {
  const { dir } = repository;
  const changes = await findChanges(repository, documentOf(scopeOf(repository, projectDir)), branch);
  refuseUnsaved(changes.filter(({ isUnsaved }) => isUnsaved));
  await withPreparedFiles(fileMoves, repository, dir, changes, async (workshop, moves) => {
    prepareRepositoryFiles(workshop, branch);
    await recordChanges(repositoryAfter(repository, workshop, moves), changes);
    // The author may have gone on writing meanwhile.
    refuseUnsaved(changes.filter(({ path, state }) => stateOf(join(dir, path)) !== state));
    fileMoves.moveIntoPlace(workshop, moves, { withRepositoryFiles: true });
  });
}

function findChanges(repository: Repository, projectDocument: string, branch: string): Promise<BranchChange[]> {
  return git.walk({
    ...repository,
    trees: [git.TREE({ ref: "HEAD" }), git.TREE({ ref: `refs/heads/${branch}` }), git.WORKDIR()],
    // An answer of null leaves out everything below the path.
    async map(path, entries): Promise<BranchChange | null | undefined> {
      const [former, wanted, present] = entries as (WalkerEntry | null)[];
      if (path === ".") return undefined;
      const [formerOid, wantedOid] = await Promise.all([former?.oid(), wanted?.oid()]);
      if (formerOid === wantedOid || isSystemPath(path)) return null;

      const [formerKind, wantedKind, presentKind] = await Promise.all([
        former?.type(),
        wanted?.type(),
        present?.type(),
      ]);
      // A repository inside the project has versions of its own.
      if (formerKind === "commit" || wantedKind === "commit") return null;
      assertSameKind(path, wantedKind, presentKind);
      if (formerKind !== "blob" && wantedKind !== "blob") return undefined;

      const state = stateOf(join(repository.dir, path));
      const file =
        wantedKind === "blob" && wanted && wantedOid ? { oid: wantedOid, mode: await wanted.mode() } : undefined;
      const presentOid = await present?.oid();
      // A branch from before there was a project leaves the document as it is.
      const isInPlace = presentOid === file?.oid || (!file && path === projectDocument);
      const isUnsaved = presentOid !== undefined && presentOid !== formerOid && !isInPlace;
      return { path, wanted: file, isInPlace, isUnsaved, state };
    },
  });
}

function refuseUnsaved(changes: readonly BranchChange[]): void {
  if (changes.length === 0) return;
  const files = changes.map(({ path }) => path).join("、");
  throw new Error(`切换分支会覆盖这些还没有存成版本的改动：${files}。请先创建一个版本。`);
}

function prepareRepositoryFiles({ folder, path }: Workshop, branch: string): void {
  atomicWriteFileSync(join(path, "index"), readFileSync(join(folder, ".git", "index")));
  atomicWriteFileSync(join(path, "HEAD"), `ref: refs/heads/${branch}\n`);
}

/** The repository as the git library will find it after the moves. What it writes there is made ready as well. */
function repositoryAfter({ dir }: Repository, workshop: Workshop, moves: readonly Move[]): Repository {
  const prepared = new Map(
    [...moves, ...REPOSITORY_MOVES].map(({ path, fresh }) => [resolve(dir, path), fresh && join(workshop.path, fresh)]),
  );
  const { promises } = gitFiles;
  // Asynchronous throughout: the library tells by a failing call without a path whether it may expect promises.
  const redirect =
    <Rest extends unknown[]>(operation: (path: string, ...rest: Rest) => Promise<unknown>) =>
    async (path: string, ...rest: Rest) =>
      operation(prepared.get(resolve(path)) ?? path, ...rest);
  const redirected = {
    readFile: redirect(promises.readFile),
    writeFile: redirect(promises.writeFile),
    stat: redirect(promises.stat),
    lstat: redirect(promises.lstat),
    readlink: redirect(promises.readlink),
  };
  return { dir, fs: { promises: { ...promises, ...redirected } }, cache: {} };
}
