import { compareFileNames, type FolderEntry } from "@tessary/shared-contracts";
import type { IconName } from "../kit/icon";

/**
 * A file or folder of the project tree. Its path begins with "/" at the project folder, which is "/" itself. A folder
 * without children is empty or has not been read yet; a file has none.
 */
export type TreeEntry = FolderEntry;

export const ROOT_PATH = "/";

/** The path of an entry of that name in a folder. */
export const pathIn = (folderPath: string, name: string): string =>
  folderPath === ROOT_PATH ? `/${name}` : `${folderPath}/${name}`;

export const folderOf = (path: string): string => path.slice(0, path.lastIndexOf("/")) || ROOT_PATH;

/** The first in the order in which the tree is read. */
export function findNode(tree: readonly TreeEntry[] | undefined, targetPath: string): TreeEntry | undefined {
  for (const entry of tree ?? []) {
    const found = entry.path === targetPath ? entry : findNode(entry.children, targetPath);
    if (found) return found;
  }
  return undefined;
}

export function updateChildren(tree: readonly TreeEntry[], parentPath: string, children: TreeEntry[]): TreeEntry[] {
  return changeFolders(tree, parentPath, (folder) => ({ ...folder, children }));
}

/** The new entry takes its place: folders first, then by name. */
export function insertChild(tree: readonly TreeEntry[], parentPath: string, child: TreeEntry): TreeEntry[] {
  return changeFolders(tree, parentPath, (folder) => ({
    ...folder,
    children: [...(folder.children ?? []), child].sort(inTreeOrder),
  }));
}

/** The entry keeps its place among its neighbours, and everything in a folder moves along. */
export function renameNode(tree: readonly TreeEntry[], targetPath: string, newName: string): TreeEntry[] {
  const newPath = pathIn(folderOf(targetPath), newName);
  return tree.map((entry) => {
    const children =
      entry.path === targetPath
        ? entry.children && rebasePaths(entry.children, targetPath, newPath)
        : entry.children && renameNode(entry.children, targetPath, newName);
    const renamed = entry.path === targetPath ? { ...entry, name: newName, path: newPath } : entry;
    return children ? { ...renamed, children } : renamed;
  });
}

export function rebasePaths(list: readonly TreeEntry[], oldPrefix: string, newPrefix: string): TreeEntry[] {
  return list.map((entry) => ({
    ...entry,
    path: newPrefix + entry.path.slice(oldPrefix.length),
    ...(entry.children && { children: rebasePaths(entry.children, oldPrefix, newPrefix) }),
  }));
}

/** Removes every entry of that path with all that it holds. */
export function removeNode(tree: readonly TreeEntry[], targetPath: string): TreeEntry[] {
  return tree
    .filter((entry) => entry.path !== targetPath)
    .map((entry) => (entry.children ? { ...entry, children: removeNode(entry.children, targetPath) } : entry));
}

/** The keys of the names under which the tree shows what every project has. */
export const DISPLAY_NAMES: ReadonlyMap<string, string> = new Map([
  ["chapters", "projectTree.chapters"],
  ["scenes", "projectTree.scenes"],
  ["assets", "projectTree.assetsDir"],
  ["materials", "nav.materials"],
  ["settings", "projectTree.settingsDir"],
  ["project.yaml", "projectTree.projectConfig"],
]);

export const getDisplayName = (name: string): string => (name.endsWith("/") ? name.slice(0, -1) : name);

const FILE_ICONS: readonly [RegExp, IconName][] = [
  [/\.ya?ml$/, "data_object"],
  [/\.md$/, "article"],
  [/\.(png|jpg|webp)$/, "image"],
  [/\.(mp4|mov|webm)$/, "movie"],
];

export function getFileIcon(name: string, isDir: boolean, isOpen: boolean): IconName {
  if (isDir) return isOpen ? "folder_open" : "folder";
  return FILE_ICONS.find(([ending]) => ending.test(name))?.[1] ?? "draft";
}

/** Shows what a project looks like where there is no project folder to read. */
export function buildInitialTree(projectName: string): TreeEntry[] {
  const file = (path: string): TreeEntry => ({ name: path.slice(path.lastIndexOf("/") + 1), path, isDir: false });
  const folder = (path: string, files: string[]): TreeEntry => ({
    ...file(path),
    isDir: true,
    children: files.map((name) => file(`${path}/${name}`)),
  });
  return [
    {
      name: projectName,
      path: ROOT_PATH,
      isDir: true,
      children: [
        file("/project.yaml"),
        folder("/chapters", ["ch-001.md", "ch-002.md"]),
        folder("/scenes", ["sc-001.md", "sc-002.md"]),
        folder("/assets", []),
      ],
    },
  ];
}

const inTreeOrder = (a: TreeEntry, b: TreeEntry) =>
  Number(b.isDir) - Number(a.isDir) || compareFileNames(a.name, b.name);

function changeFolders(
  tree: readonly TreeEntry[],
  path: string,
  change: (folder: TreeEntry) => TreeEntry,
): TreeEntry[] {
  return tree.map((entry) => {
    if (!entry.isDir) return entry;
    if (entry.path === path) return change(entry);
    return entry.children ? { ...entry, children: changeFolders(entry.children, path, change) } : entry;
  });
}
