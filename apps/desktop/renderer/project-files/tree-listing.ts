import { type BrimelDesktop, errorMessage } from "@tessary/shared-contracts";
import { createStore, type StoreApi } from "zustand";
import type { AppStore } from "../store/app-store";
import { stillOpen } from "../store/project/still-open";
import {
  buildInitialTree,
  findNode,
  folderOf,
  pathIn,
  ROOT_PATH,
  removeNode,
  renameNode,
  type TreeEntry,
  updateChildren,
} from "./tree-entries";

const FIRST_LEVELS = 1;
const REFRESHED_LEVELS = 3;

export interface TreeListing {
  /** Its only entry is the project folder. Undefined until that has been read. */
  tree: TreeEntry[] | undefined;
  /** The folders that are shown open, in the order in which they were opened. */
  expanded: ReadonlySet<string>;
  /** Reads the project folder, for a tree that is shown anew or under another name. */
  showProject(): Promise<void>;
  /** Reads again what is shown. However often it is asked for meanwhile, one further reading follows. */
  refresh(): Promise<void>;
  toggle(path: string): Promise<void>;
  expand(path: string): Promise<void>;
  /** For what the author has just done on the disk. */
  change(changed: (tree: TreeEntry[]) => TreeEntry[]): void;
  rename(path: string, newName: string): void;
  remove(path: string): void;
  /** Nothing that is still on its way is taken in any more. */
  leave(): void;
}

/** What the project tree knows of the folder of the project that is open now. */
export function createTreeListing({
  getState,
  desktop,
}: Pick<AppStore, "getState" | "desktop">): StoreApi<TreeListing> {
  return createStore<TreeListing>()((set, get) => {
    const isStillOpen = stillOpen(getState);
    /** Moves on with every reading of the whole tree: a folder that was asked for earlier is read by that one. */
    let epoch = 0;
    let reading: Promise<void> | undefined;
    let waiting: Promise<void> | undefined;

    const projectPath = () => getState().currentProject?.path;

    async function readFolder(path: string): Promise<TreeEntry[] | undefined> {
      const folder = projectPath();
      if (!folder) return undefined;
      try {
        const entries = await desktop.readDirectory(path === ROOT_PATH ? folder : folder + path, 1);
        return entries?.map(({ name, isDir, children }) => ({
          name,
          path: pathIn(path, name),
          isDir,
          ...(isDir && { children: children ?? [] }),
        }));
      } catch (error) {
        console.warn(`[project-tree] "${path}" was not read:`, errorMessage(error));
        return undefined;
      }
    }

    async function readTree(levels: number): Promise<void> {
      const project = getState().currentProject;
      if (!project) return;
      epoch += 1;
      const own = epoch;
      const isCurrent = () => own === epoch && isStillOpen();
      const entries = await desktop.readDirectory(project.path, levels).catch((error) => {
        console.warn("[project-tree] the project folder was not read:", errorMessage(error));
        return undefined;
      });
      // A folder that shows nothing all of a sudden is rather out of reach than empty.
      if (!isCurrent() || (!entries?.length && get().tree)) return;

      let tree: TreeEntry[] = [{ name: project.name, path: ROOT_PATH, isDir: true, children: entries ?? [] }];
      const seen = new Set([ROOT_PATH]);
      // Asked anew each time, since the author opens folders meanwhile.
      const next = () => [...get().expanded].find((path) => !seen.has(path));
      for (let path = next(); path !== undefined; path = next()) {
        seen.add(path);
        const folder = findNode(tree, path);
        if (!folder?.isDir || folder.children?.length) continue;
        const children = await readFolder(path);
        if (!isCurrent()) return;
        if (children) tree = updateChildren(tree, path, children);
      }
      set({ tree });
    }

    function read(levels: number): Promise<void> {
      const own = readTree(levels).finally(() => {
        if (reading === own) reading = undefined;
      });
      reading = own;
      return own;
    }

    function change(changed: (tree: TreeEntry[]) => TreeEntry[]): void {
      const { tree, refresh } = get();
      if (tree) set({ tree: changed(tree) });
      // It may have read the folder before the change.
      if (reading) void refresh();
    }

    return {
      tree: undefined,
      expanded: new Set([ROOT_PATH]),

      async showProject() {
        // A page outside of the application has no files at all.
        const offered: Partial<BrimelDesktop> | undefined = desktop;
        if (offered?.readDirectory) await read(FIRST_LEVELS);
        else set({ tree: buildInitialTree(getState().currentProject?.name ?? "") });
      },

      refresh() {
        if (!reading) return read(REFRESHED_LEVELS);
        waiting ??= reading.then(() => {
          waiting = undefined;
          return read(REFRESHED_LEVELS);
        });
        return waiting;
      },

      async toggle(path) {
        const { expanded, expand } = get();
        if (expanded.has(path)) set({ expanded: new Set([...expanded].filter((other) => other !== path)) });
        else await expand(path);
      },

      async expand(path) {
        set(({ expanded }) => ({ expanded: new Set([...expanded, path]) }));
        if (findNode(get().tree, path)?.children?.length) return;
        const own = epoch;
        const children = await readFolder(path);
        if (!children || own !== epoch || !isStillOpen()) return;
        set(({ tree }) => ({ tree: tree && updateChildren(tree, path, children) }));
      },

      change,

      rename(path, newName) {
        const newPath = pathIn(folderOf(path), newName);
        const isMoved = (other: string) => other === path || other.startsWith(`${path}/`);
        set(({ expanded }) => ({
          expanded: new Set(
            [...expanded].map((other) => (isMoved(other) ? newPath + other.slice(path.length) : other)),
          ),
        }));
        change((tree) => renameNode(tree, path, newName));
      },

      remove: (path) => change((tree) => removeNode(tree, path)),

      leave() {
        epoch += 1;
      },
    };
  });
}
