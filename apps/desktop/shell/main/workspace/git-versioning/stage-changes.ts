import git from "isomorphic-git";
import { isInScope, type Repository, repositoryAt } from "./repository";

/** Prepares all files as they are now for the next version. Answers false when the folder holds nothing to record. */
export async function stageAllChanges(root: string): Promise<boolean> {
  const repository = repositoryAt(root);
  const files = await git.statusMatrix(repository);
  const present = files.filter(([, , inFolder]) => inFolder !== 0);
  await updateIndex(repository, {
    // Where the two figures are equal, the index holds the file as it is.
    changed: present.filter(([, , inFolder, inIndex]) => inFolder !== inIndex).map(([path]) => path),
    gone: files.filter(([, , inFolder, inIndex]) => inFolder === 0 && inIndex !== 0).map(([path]) => path),
  });
  return files.length > 0;
}

/** How many files of the project differ from its last version. */
export async function countChanges(repository: Repository, scope = ""): Promise<number> {
  const files = await git.statusMatrix({
    ...repository,
    filepaths: [scope || "."],
    filter: (path) => isInScope(scope, path),
  });
  return files.filter(([, inCommit, inFolder, inIndex]) => inCommit !== 1 || inFolder !== 1 || inIndex !== 1).length;
}

export async function updateIndex(
  repository: Repository,
  { changed, gone }: { changed: string[]; gone: string[] },
): Promise<void> {
  // All in one call, since each call writes the index anew.
  if (changed.length > 0) await git.add({ ...repository, filepath: changed, force: true });
  if (gone.length > 0) await git.remove({ ...repository, filepath: gone });
}
