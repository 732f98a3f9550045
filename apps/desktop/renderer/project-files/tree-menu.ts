import type { Lookup } from "../locales/translate";
import type { ContextMenuItem } from "../shell/context-menu/context-menu";
import { ROOT_PATH, type TreeEntry } from "./tree-entries";

/** Where a name is being typed: in place of an entry's, or in a folder for a new entry. */
export type NameField = { kind: "rename"; path: string } | { kind: "file" | "folder"; path: string };

export interface TreeMenuActions {
  typeName(field: NameField): void;
  remove(entry: TreeEntry): void;
  reveal(entry: TreeEntry): void;
}

/** What can be done with an entry. The project folder has another place for its name and its deletion. */
export function treeMenuItems(
  entry: TreeEntry,
  t: Lookup,
  { typeName, remove, reveal }: TreeMenuActions,
): ContextMenuItem[] {
  const { path, isDir } = entry;
  const groups: ContextMenuItem[][] = [];
  if (isDir) {
    groups.push([
      {
        type: "item",
        label: t("contextMenu.newFile"),
        icon: "note_add",
        onClick: () => typeName({ kind: "file", path }),
      },
      {
        type: "item",
        label: t("contextMenu.newFolder"),
        icon: "create_new_folder",
        onClick: () => typeName({ kind: "folder", path }),
      },
    ]);
  }
  if (path !== ROOT_PATH) {
    groups.push([
      { type: "item", label: t("contextMenu.rename"), icon: "edit", onClick: () => typeName({ kind: "rename", path }) },
      { type: "item", label: t("contextMenu.delete"), icon: "delete", danger: true, onClick: () => remove(entry) },
    ]);
  }
  groups.push([
    { type: "item", label: t("contextMenu.openInExplorer"), icon: "folder_open", onClick: () => reveal(entry) },
  ]);
  return groups.flatMap((group, at) => (at === 0 ? group : [{ type: "separator" as const }, ...group]));
}
