import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import git, { type WalkerEntry } from "isomorphic-git";
import { snapshotToLocalHistory } from "../local-history/local-history";
import type { FileMoves } from "../local-history/move-into-place";
import { assertSameKind, type FileChange, recordChanges, stateOf, withPreparedFiles } from "./prepare-files";
import { documentOf, isInScope, isSystemPath, type Repository, scopeOf } from "./repository";

/**
 * Gives the files of a project, and their entries in the index, the content they had in a version. What was never part
 * of a version stays. The texts that are replaced can be fetched back from the local history.
 */
export async function restoreFiles(
  fileMoves: FileMoves,
  repository: Repository,
  projectDir: string,
  oid: string,
): Promise<void> {
  const changes = await findChanges(repository, scopeOf(repository, projectDir), oid);
  if (changes.some(({ isInPlace }) => !isInPlace)) {
    await withPreparedFiles(fileMoves, repository, projectDir, changes, async (workshop, moves) => {
      await keepTexts(
        projectDir,
        moves.map(({ path }) => join(projectDir, path)),
      );
      fileMoves.moveIntoPlace(workshop, moves);
    });
  }
  await recordChanges(repository, changes);
}

function findChanges(repository: Repository, scope: string, oid: string): Promise<FileChange[]> {
  return git.walk({
    ...repository,
    trees: [git.TREE({ ref: oid }), git.WORKDIR(), git.STAGE()],
    // An answer of null leaves out everything below the path.
    async map(path, entries) {
      const [wanted, present, staged] = entries as (WalkerEntry | null)[];
      if (path === ".") return undefined;
      if (!isInScope(scope, path)) return isInScope(path, scope) ? undefined : null;
      if (path === scope && !wanted) throw new Error("这个版本里还没有该项目。");
      if (!wanted && !staged) return null;
      // A version from before there was a project.
      if (!wanted && path === documentOf(scope)) return null;

      const [wantedKind, presentKind, stagedKind] = await Promise.all([
        wanted?.type(),
        present?.type(),
        staged?.type(),
      ]);
      // Once it is out of the index, the next version is without it.
      if (isSystemPath(path)) return stagedKind === "blob" ? { path, wanted: undefined, isInPlace: true } : undefined;
      // A repository inside the project has versions of its own.
      if (wantedKind === "commit" || stagedKind === "commit") return null;
      assertSameKind(path, wantedKind, presentKind);
      if (wantedKind !== "blob" && stagedKind !== "blob") return undefined;

      const wantedOid = wantedKind === "blob" ? await wanted?.oid() : undefined;
      const isInPlace = wantedOid === (await present?.oid());
      if (isInPlace && wantedOid === (await staged?.oid())) return undefined;
      const mode = (await wanted?.mode()) ?? 0;
      return { path, wanted: wantedOid && { oid: wantedOid, mode }, isInPlace };
    },
  });
}

async function keepTexts(projectDir: string, files: readonly string[]): Promise<void> {
  const keptStates = new Map<string, string>();
  for (const file of files) {
    keptStates.set(file, stateOf(file));
    snapshotToLocalHistory(projectDir, file);
    await setImmediate();
  }
  // The author may have gone on writing meanwhile.
  for (const file of files) if (stateOf(file) !== keptStates.get(file)) snapshotToLocalHistory(projectDir, file);
}
