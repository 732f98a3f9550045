import { type FileTab, isUnsaved } from "./file-tab";

const folderPrefix = (path: string): string => (path.endsWith("/") ? path : `${path}/`);

/** Whether `path` is `fileOrFolder` itself or lies in it. */
export const isAtOrUnder = (path: string, fileOrFolder: string): boolean =>
  path === fileOrFolder || path.startsWith(folderPrefix(fileOrFolder));

/** Where a path leads after a file or folder got another name. */
export const rebasePath = (path: string, from: string, to: string): string =>
  isAtOrUnder(path, from) ? to + path.slice(from.length) : path;

/**
 * Takes tabs along when their file or folder gets another name. A tab may still stand where one is going, of a file that
 * somebody deleted: it gives way, unless it holds the only copy of a text. Then the moving tab stays as it is.
 */
export function renameTabs(tabs: readonly FileTab[], from: string, to: string, name: string): FileTab[] {
  const staying = tabs.filter((tab) => !isAtOrUnder(tab.path, from));
  const held = new Set(staying.filter(isUnsaved).map((tab) => tab.path));
  const moved = tabs.map((tab) => {
    const path = rebasePath(tab.path, from, to);
    if (path === tab.path || held.has(path)) return tab;
    return { ...tab, path, name: tab.path === from ? name : tab.name };
  });
  const taken = new Set(moved.filter((tab, index) => tab !== tabs[index]).map((tab) => tab.path));
  return moved.filter((tab, index) => tab !== tabs[index] || !taken.has(tab.path));
}
