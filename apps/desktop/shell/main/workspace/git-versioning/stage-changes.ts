import git, { type ReadTreeResult, type StatusRow } from "isomorphic-git";
import { headOf, whenFound } from "./commit-project";
import { type FolderChanges, findChanges } from "./find-changes";
import { isSystemPath, type Repository, scopeOf } from "./repository";

/** Prepares a project's files as they are now for the next version. Answers false when there is nothing to record. */
export async function stageChanges(
  repository: Repository,
  { indexed, touched, added, gone }: FolderChanges,
): Promise<boolean> {
  await updateIndex(repository, { changed: [...touched, ...added], gone });
  return indexed.size + added.length > 0;
}

/** Whether a file of the project differs from its last version. */
export const isChanged = ([, inCommit, inFolder, inIndex]: StatusRow): boolean =>
  inCommit !== 1 || inFolder !== 1 || inIndex !== 1;

/** Without those that no version contains. */
export async function filesOfWork(repository: Repository, projectDir: string): Promise<StatusRow[]> {
  const { indexed, touched, added, gone } = await findChanges(repository, projectDir);
  const committed = await filesOfLastVersion(repository, scopeOf(repository, projectDir));
  const isGone = new Set(gone);
  const isAdded = new Set(added);
  const unsure = new Set([...touched, ...added.filter((path) => committed.has(path))]);
  const rowOf = (path: string): StatusRow => {
    const inIndex = indexed.get(path)?.oid;
    const inFolder = isAdded.has(path) ? "new" : isGone.has(path) ? undefined : inIndex;
    // Equal contents have equal figures, and what is not there has none.
    const states = [undefined, committed.get(path), inFolder, inIndex];
    const [, ...figures] = states.map((state) => states.indexOf(state));
    return [path, ...figures] as StatusRow;
  };
  const sure = [...new Set([...committed.keys(), ...indexed.keys(), ...added])].filter((path) => !unsure.has(path));
  const rows = [...sure.map(rowOf), ...(await compareContents(repository, unsure))];
  return rows.sort(([one], [other]) => (one < other ? -1 : 1));
}

/** With more files than this at once, it is quicker to compare the whole folder. */
const FEW_FILES = 100;

async function compareContents(repository: Repository, paths: ReadonlySet<string>): Promise<StatusRow[]> {
  if (paths.size === 0) return [];
  const filepaths = paths.size > FEW_FILES ? ["."] : [...paths];
  return git.statusMatrix({ ...repository, filepaths, filter: (path) => paths.has(path) });
}

/** The contents that the project's files have there, by path. */
async function filesOfLastVersion(repository: Repository, scope: string): Promise<Map<string, string>> {
  const files = new Map<string, string>();
  const visit = async (folder: string, { tree }: ReadTreeResult) => {
    for (const { path: name, type, oid } of tree) {
      const path = folder === "" ? name : `${folder}/${name}`;
      if (isSystemPath(path)) continue;
      if (type === "blob") files.set(path, oid);
      else if (type === "tree") await visit(path, await git.readTree({ ...repository, oid }));
    }
  };
  const head = await headOf(repository);
  const project = head && (await whenFound(git.readTree({ ...repository, oid: head, filepath: scope || undefined })));
  if (project) await visit(scope, project);
  return files;
}

export async function updateIndex(
  repository: Repository,
  { changed, gone }: { changed: string[]; gone: string[] },
): Promise<void> {
  // All in one call, since each call writes the index anew.
  if (changed.length > 0) await git.add({ ...repository, filepath: changed, force: true });
  if (gone.length > 0) await git.remove({ ...repository, filepath: gone });
}
