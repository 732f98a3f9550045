import { type FSWatcher, lstatSync, readdirSync, type Stats, watch } from "node:fs";
import { lstat } from "node:fs/promises";
import { join, posix } from "node:path";

export type FolderChange = "add" | "change" | "unlink";

export interface TreeListener {
  /** The path begins below the folder; without one, everything may have changed. */
  onChange(change: FolderChange, path: string | undefined): void;
  /** The watch has ended. */
  onError(error: unknown): void;
}

interface KnownFolder {
  inode: number;
  /** By name; of a folder inside only that it is one. */
  entries: Map<string, string>;
  watcher?: FSWatcher;
}

/** A save is several events of the system. Whatever comes within this time is looked at together. */
const GATHERING_MS = 50;
/** Not every system tells that a folder's disk was disconnected, and none that it is back in its place. */
const LOOK_FOR_FOLDER_EVERY_MS = 2000;
const FOLDER = "folder";

/** A folder that may not be read, or that is not there, or not any more. */
const OUT_OF_REACH = new Set(["EACCES", "EPERM", "ENOENT", "ENOTDIR", "EIO", "ESTALE", "ENODEV", "ENOTCONN"]);
const isOutOfReach = (error: unknown): boolean => OUT_OF_REACH.has((error as NodeJS.ErrnoException).code ?? "");

/**
 * Follows a folder with everything below it but hidden folders and installed packages. An event costs a look at the one
 * file that it names, however many lie beside it. Throws when the folder cannot be watched.
 */
export function watchTree(root: string, { onChange, onError }: TreeListener): { close(): void } {
  // Elsewhere the system follows all folders of a tree by itself.
  const watchesEachFolder = process.platform === "linux";
  const folders = new Map<string, KnownFolder>();
  const noticed = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  let isClosed = false;

  const closeAll = () => {
    for (const { watcher } of folders.values()) watcher?.close();
    folders.clear();
  };
  const close = () => {
    isClosed = true;
    clearTimeout(timer);
    clearInterval(search);
    closeAll();
  };
  const fail = (error: unknown) => {
    if (isClosed) return;
    close();
    onError(error);
  };

  const startWatch = (folder: string) =>
    watch(join(root, folder), { recursive: !watchesEachFolder }, (_event, name) => {
      noticed.add(posix.join(folder, name?.replaceAll("\\", "/") ?? ""));
      timer ??= setTimeout(lookAtNoticed, GATHERING_MS);
    }).on("error", (error) => {
      // Some systems end the watch of a folder that goes away.
      if (rootInode() === undefined) timer ??= setTimeout(lookAtNoticed, GATHERING_MS);
      else fail(error);
    });

  /** Watched first and read then, so that nothing slips through in between. */
  const enter = (folder: string, onFound: (path: string) => void = () => undefined) => {
    const known: KnownFolder = { inode: lstatSync(join(root, folder)).ino, entries: new Map() };
    if (watchesEachFolder || folder === "") known.watcher = startWatch(folder);
    folders.set(folder, known);
    for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
      const path = posix.join(folder, entry.name);
      const stats = isNoise(entry.name) ? undefined : statsOf(path);
      if (!stats) continue;
      known.entries.set(entry.name, stateOf(stats));
      onFound(path);
      if (stats.isDirectory()) enterLater(path, onFound);
    }
  };
  /** One that is out of reach is passed over. */
  const enterLater = (folder: string, onFound?: (path: string) => void) => {
    try {
      enter(folder, onFound);
    } catch (error) {
      folders.get(folder)?.watcher?.close();
      folders.delete(folder);
      if (!isOutOfReach(error)) throw error;
    }
  };

  const leave = (folder: string) => {
    const known = folders.get(folder);
    if (!known) return;
    known.watcher?.close();
    folders.delete(folder);
    for (const name of known.entries.keys()) {
      const path = posix.join(folder, name);
      leave(path);
      onChange("unlink", path);
    }
  };

  const statsOf = (path: string): Stats | undefined => lstatSync(join(root, path), { throwIfNoEntry: false });

  const rootInode = (): number | undefined => {
    try {
      return statsOf("")?.ino;
    } catch (error) {
      if (isOutOfReach(error)) return undefined;
      throw error;
    }
  };

  const lookAt = (path: string) => {
    const parent = posix.dirname(path);
    const entries = folders.get(parent === "." ? "" : parent)?.entries;
    // The folder went away, or has just been read.
    if (!entries) return;
    const name = posix.basename(path);
    const before = entries.get(name);
    const stats = statsOf(path);
    const state = stats && stateOf(stats);
    const isSameFolder = state === FOLDER && folders.get(path)?.inode === stats?.ino;
    if (state === before && (state !== FOLDER || isSameFolder)) return;
    leave(path);
    if (state === undefined) {
      entries.delete(name);
      onChange("unlink", path);
      return;
    }
    entries.set(name, state);
    onChange(before === undefined ? "add" : "change", path);
    if (state === FOLDER) enterLater(path, (found) => onChange("add", found));
  };

  const lookAtNoticed = () => {
    clearTimeout(timer);
    timer = undefined;
    const paths = [...noticed].filter((path) => !isNoise(path));
    noticed.clear();
    try {
      const inode = rootInode();
      if (inode !== undefined && inode === folders.get("")?.inode) for (const path of paths) lookAt(path);
      else lookForFolder();
    } catch (error) {
      fail(error);
    }
  };

  /** The folder itself was moved, deleted or replaced. */
  const lookForFolder = () => {
    const isGone = folders.size === 0;
    closeAll();
    enterLater("");
    if (!isGone || folders.size > 0) onChange("change", undefined);
  };

  const search = setInterval(async () => {
    // Not in place: a network drive may take its time to answer.
    const present = await lstat(root).catch(() => undefined);
    if (!isClosed && present?.ino !== folders.get("")?.inode) lookAtNoticed();
  }, LOOK_FOR_FOLDER_EVERY_MS).unref();

  try {
    enter("");
  } catch (error) {
    close();
    throw error;
  }
  return { close };
}

/** Changes with every write to a file, also with one that leaves its size alone. */
export function stateOf(stats: Stats): string {
  return stats.isDirectory() ? FOLDER : `${stats.size} ${stats.mtimeMs} ${stats.ino}`;
}

/** Hidden files, which include the temporary file of every save, and installed packages are no part of the work. */
export function isNoise(changedPath: string | undefined): boolean {
  return (changedPath ?? "").split(/[/\\]/).some((segment) => segment.startsWith(".") || segment === "node_modules");
}
