import { statSync } from "node:fs";
import { symlink } from "node:fs/promises";
import { join, relative } from "node:path";
import git from "isomorphic-git";
import type { FileMoves, Workshop } from "../local-history/move-into-place";
import type { Move } from "../local-history/notes-of-intent";
import { gitFiles } from "./git-files";
import type { Repository } from "./repository";
import { updateIndex } from "./stage-changes";

const SYMBOLIC_LINK_MODE = 0o120000;

/** A file that differs between a version and the project as it is. */
export interface FileChange {
  /** From the repository's root on. */
  path: string;
  /** Nothing when the version has no such file. */
  wanted: { oid: string; mode: number } | undefined;
  /** The file itself is right, and only the repository's index is not. */
  isInPlace: boolean;
}

/** Makes the files of another version ready, for `use` to move them into their places in the folder. */
export async function withPreparedFiles(
  fileMoves: FileMoves,
  repository: Repository,
  folder: string,
  changes: readonly FileChange[],
  use: (workshop: Workshop, moves: Move[]) => Promise<void>,
): Promise<void> {
  if (fileMoves.isWaiting(folder, "restore")) {
    throw new Error("上一次恢复或切换还没有完成，可能有文件正被其他程序占用。请关闭那个程序后再试。");
  }
  const workshop = fileMoves.openWorkshop(folder, "restore");
  try {
    const moves: Move[] = [];
    // One after the other: together, all pictures of a work may not fit into memory.
    for (const [at, { path, wanted, isInPlace }] of changes.entries()) {
      if (isInPlace) continue;
      const fresh = wanted ? `fresh-${at}` : null;
      if (wanted && fresh) await writeVersion(repository, wanted, join(workshop.path, fresh));
      moves.push({ path: relative(folder, join(repository.dir, path)), fresh });
    }
    await use(workshop, moves);
  } finally {
    fileMoves.closeWorkshop(workshop);
  }
}

/** Brings the repository's index in line with the files of the version. */
export function recordChanges(repository: Repository, changes: readonly FileChange[]): Promise<void> {
  return updateIndex(repository, {
    changed: changes.filter(({ wanted }) => wanted).map(({ path }) => path),
    gone: changes.filter(({ wanted }) => !wanted).map(({ path }) => path),
  });
}

/** Tells whether a file was written to in the meantime. */
export function stateOf(file: string): string {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats ? `${stats.ino} ${stats.size} ${stats.mtimeMs}` : "";
}

/** A file cannot take the place of a folder, which may hold what is in no version, nor the other way round. */
export function assertSameKind(path: string, wanted: string | undefined, present: string | undefined): void {
  if (wanted && present && wanted !== present) {
    throw new Error(`“${path}”占着这个版本中同名内容的位置，请先把它移开或改名。`);
  }
}

async function writeVersion(
  repository: Repository,
  { oid, mode }: { oid: string; mode: number },
  file: string,
): Promise<void> {
  const { blob } = await git.readBlob({ ...repository, oid });
  if (mode === SYMBOLIC_LINK_MODE) await symlink(Buffer.from(blob).toString(), file);
  else await gitFiles.promises.writeFile(file, blob, { mode: mode & 0o777 });
}
