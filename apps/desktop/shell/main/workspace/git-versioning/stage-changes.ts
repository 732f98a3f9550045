import git, { type StatusRow } from "isomorphic-git";
import { isInScope, isSystemPath, type Repository, scopeOf } from "./repository";

/** Prepares a project's files as they are now for the next version. Answers false when there is nothing to record. */
export async function stageAllChanges(repository: Repository, projectDir: string): Promise<boolean> {
  const files = await filesOf(repository, projectDir);
  const ofWork = files.filter(([path]) => !isSystemPath(path));
  const present = ofWork.filter(([, , inFolder]) => inFolder !== 0);
  // Versions of long ago may hold conversations. From the next one on they are only in the folder.
  const gone = files.filter(([path, , inFolder]) => inFolder === 0 || isSystemPath(path));
  await updateIndex(repository, {
    // Where the two figures are equal, the index holds the file as it is.
    changed: present.filter(([, , inFolder, inIndex]) => inFolder !== inIndex).map(([path]) => path),
    gone: gone.filter(([, , , inIndex]) => inIndex !== 0).map(([path]) => path),
  });
  return ofWork.length > 0;
}

/** How many files of the project differ from its last version. */
export async function countChanges(repository: Repository, projectDir: string): Promise<number> {
  return (await filesOfWork(repository, projectDir)).filter(isChanged).length;
}

export const isChanged = ([, inCommit, inFolder, inIndex]: StatusRow): boolean =>
  inCommit !== 1 || inFolder !== 1 || inIndex !== 1;

/** Without those that no version contains. */
export async function filesOfWork(repository: Repository, projectDir: string): Promise<StatusRow[]> {
  return (await filesOf(repository, projectDir)).filter(([path]) => !isSystemPath(path));
}

function filesOf(repository: Repository, projectDir: string): Promise<StatusRow[]> {
  const scope = scopeOf(repository, projectDir);
  return git.statusMatrix({
    ...repository,
    filepaths: [scope || "."],
    filter: (path) => isInScope(scope, path),
  });
}

export async function updateIndex(
  repository: Repository,
  { changed, gone }: { changed: string[]; gone: string[] },
): Promise<void> {
  // All in one call, since each call writes the index anew.
  if (changed.length > 0) await git.add({ ...repository, filepath: changed, force: true });
  if (gone.length > 0) await git.remove({ ...repository, filepath: gone });
}
