import { mkdirSync, rmSync, statSync } from "node:fs";
import { symlink } from "node:fs/promises";
import { join, relative } from "node:path";
import { setImmediate } from "node:timers/promises";
import git, { type WalkerEntry } from "isomorphic-git";
import { ensureHistoryBase, snapshotToLocalHistory } from "../local-history/local-history";
import { type Move, moveIntoPlace, workshopOf } from "./move-into-place";
import { isInScope, type Repository, scopeOf } from "./repository";
import { updateIndex } from "./stage-changes";

const SYMBOLIC_LINK_MODE = 0o120000;

/** A file that differs between a version and the project as it is. */
interface FileChange {
  /** From the repository's root on. */
  path: string;
  /** Nothing when the version has no such file. */
  wanted: { oid: string; mode: number } | undefined;
  /** The file itself is right, and only the repository's index is not. */
  isInPlace: boolean;
}

/**
 * Gives the files of a project, and their entries in the index, the content they had in a version. What was never part
 * of a version stays. The texts that are replaced can be fetched back from the local history.
 */
export async function restoreFiles(repository: Repository, projectDir: string, oid: string): Promise<void> {
  const changes = await findChanges(repository, scopeOf(repository, projectDir), oid);
  await replaceFiles(
    repository,
    projectDir,
    changes.filter(({ isInPlace }) => !isInPlace),
  );
  await updateIndex(repository, {
    changed: changes.filter(({ wanted }) => wanted).map(({ path }) => path),
    gone: changes.filter(({ wanted }) => !wanted).map(({ path }) => path),
  });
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

      const [wantedKind, presentKind, stagedKind] = await Promise.all([
        wanted?.type(),
        present?.type(),
        staged?.type(),
      ]);
      // A repository inside the project has versions of its own.
      if (wantedKind === "commit" || stagedKind === "commit") return null;
      if (wanted && present && wantedKind !== presentKind) {
        throw new Error(`“${path}”占着这个版本中同名内容的位置，请先把它移开或改名。`);
      }
      if (wantedKind !== "blob" && stagedKind !== "blob") return undefined;

      const wantedOid = wantedKind === "blob" ? await wanted?.oid() : undefined;
      const isInPlace = wantedOid === (await present?.oid());
      if (isInPlace && wantedOid === (await staged?.oid())) return undefined;
      const mode = (await wanted?.mode()) ?? 0;
      return { path, wanted: wantedOid && { oid: wantedOid, mode }, isInPlace };
    },
  });
}

async function replaceFiles(repository: Repository, projectDir: string, changes: FileChange[]): Promise<void> {
  if (changes.length === 0) return;
  const workshop = workshopOf(projectDir);
  ensureHistoryBase(projectDir);
  rmSync(workshop, { recursive: true, force: true });
  mkdirSync(workshop);
  try {
    const moves: Move[] = [];
    // One after the other: together, all pictures of a work may not fit into memory.
    for (const [at, { path, wanted }] of changes.entries()) {
      const fresh = wanted ? `fresh-${at}` : null;
      if (wanted && fresh) await writeVersion(repository, wanted, join(workshop, fresh));
      moves.push({ path: relative(projectDir, join(repository.dir, path)), fresh });
    }

    const files = moves.map(({ path }) => join(projectDir, path));
    const keptStates = new Map<string, string>();
    for (const file of files) {
      keptStates.set(file, stateOf(file));
      snapshotToLocalHistory(projectDir, file);
      await setImmediate();
    }
    // The author may have gone on writing meanwhile.
    for (const file of files) if (stateOf(file) !== keptStates.get(file)) snapshotToLocalHistory(projectDir, file);
    moveIntoPlace(projectDir, moves);
  } finally {
    rmSync(workshop, { recursive: true, force: true });
  }
}

async function writeVersion(
  repository: Repository,
  { oid, mode }: { oid: string; mode: number },
  file: string,
): Promise<void> {
  const { blob } = await git.readBlob({ ...repository, oid });
  if (mode === SYMBOLIC_LINK_MODE) await symlink(Buffer.from(blob).toString(), file);
  else await repository.fs.promises.writeFile(file, blob, { mode: mode & 0o777 });
}

function stateOf(file: string): string {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats ? `${stats.ino} ${stats.size} ${stats.mtimeMs}` : "";
}
