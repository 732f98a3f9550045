import { type Dirent, lstatSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import git from "isomorphic-git";
import { type IndexEntry, readIndex } from "./read-index";
import { isInScope, isSystemPath, type Repository, scopeOf } from "./repository";

export interface FolderChanges {
  /** What the index holds of the project, without its hidden folder. */
  indexed: Map<string, IndexEntry>;
  /** Files of the index that may have another content by now. */
  touched: string[];
  /** Files that the index does not know, without those that the author has git ignore. */
  added: string[];
  /** What the index holds and the next version will not. */
  gone: string[];
}

const SUBMODULE_MODE = 0o160000;
const PERMISSION_TO_RUN = 0o100;
/** Fractions of a millisecond get lost on the way. */
const CLOCK_ERROR_MS = 0.002;
/** Looked at in one go, while everything else waits. */
const FILES_AT_ONCE = 500;

/** Compares a project's folder with the repository's index, by sizes and time stamps alone. */
export async function findChanges(repository: Repository, projectDir: string): Promise<FolderChanges> {
  const { dir } = repository;
  const scope = scopeOf(repository, projectDir);
  const index = new Map([...(await readIndex(repository))].filter(([path]) => isInScope(scope, path)));
  const folders = foldersOf(index.keys());
  // What was written last may have been written once more, within the same tick of the clock.
  const newest = [...index.values()].reduce((latest, { modified }) => Math.max(latest, modified), 0);
  const changes: FolderChanges = { indexed: new Map(), touched: [], added: [], gone: [] };
  // A repository inside the project has versions of its own.
  const submodules = new Set([...index].filter(([, { mode }]) => mode === SUBMODULE_MODE).map(([path]) => path));
  const missing = new Set([...index.keys()].filter((path) => !submodules.has(path)));
  const isIgnored = (path: string) => git.isIgnored({ ...repository, filepath: path });
  let looked = 0;

  const visitEntry = async (entry: Dirent, path: string) => {
    const known = index.get(path);
    if (entry.isDirectory()) {
      if (submodules.has(path)) return;
      if (folders.has(path) || !(await isIgnored(path))) await visitFolder(path);
    } else if (entry.isFile() || entry.isSymbolicLink()) {
      missing.delete(path);
      if (!known) {
        if (!(await isIgnored(path))) changes.added.push(path);
      } else if (known.modified >= newest || !isUnchanged(join(dir, path), known)) changes.touched.push(path);
      if (++looked % FILES_AT_ONCE === 0) await setImmediate();
    }
  };
  const visitFolder = async (folder: string): Promise<void> => {
    for (const entry of readdirSync(join(dir, folder), { withFileTypes: true })) {
      const path = folder === "" ? entry.name : `${folder}/${entry.name}`;
      if (entry.name !== ".git" && !isSystemPath(path)) await visitEntry(entry, path);
    }
  };
  await visitFolder(scope);

  for (const [path, entry] of index) if (!isSystemPath(path) && !submodules.has(path)) changes.indexed.set(path, entry);
  // Versions of long ago may hold conversations. From the next one on they are only in the folder.
  changes.gone = [...missing].filter((path) => !index.get(path)?.isSkipped);
  return changes;
}

function isUnchanged(file: string, { size, modified, mode }: IndexEntry): boolean {
  const stats = lstatSync(file, { throwIfNoEntry: false });
  if (!stats || stats.size !== size || Math.abs(stats.mtimeMs - modified) > CLOCK_ERROR_MS) return false;
  return process.platform === "win32" || (stats.mode & PERMISSION_TO_RUN) === (mode & PERMISSION_TO_RUN);
}

function foldersOf(paths: Iterable<string>): Set<string> {
  const folders = new Set<string>();
  for (const path of paths) {
    for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
      const folder = path.slice(0, end);
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  }
  return folders;
}
