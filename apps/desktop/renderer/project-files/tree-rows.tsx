import { type DragEvent, Fragment, type KeyboardEvent, type MouseEvent, type ReactNode, useState } from "react";
import { Icon } from "../kit/icon";
import { Row } from "../kit/row";
import { Tooltip } from "../kit/tooltip";
import type { Lookup } from "../locales/translate";
import { InlineName } from "./inline-name";
import styles from "./project-tree.module.css";
import { DISPLAY_NAMES, getDisplayName, getFileIcon, type TreeEntry } from "./tree-entries";
import type { NameField } from "./tree-menu";

/** Pixels. The style sheet of the kit's row has the same. */
export const ROW_HEIGHT = 26;

/** What every row of the tree needs to know. */
export interface TreeView {
  t: Lookup;
  /** Rows from `first` up to `end` are in view, counted from the top of the tree. */
  first: number;
  end: number;
  expanded: ReadonlySet<string>;
  /** Drawn wherever they are: the row with the focus, and the one whose name is being typed. */
  held: readonly (string | undefined)[];
  nameField: NameField | undefined;
  unsaved: ReadonlySet<string>;
  active: string | undefined;
  onPress(entry: TreeEntry): void;
  onFocus(entry: TreeEntry): void;
  onMenu(event: MouseEvent, entry: TreeEntry): void;
  onDropFiles(event: DragEvent, folder: string): void;
  onName(field: NameField, name: string): Promise<boolean>;
  onNameClose(field: NameField): void;
}

/** How many rows an entry takes with all that is open below it. */
export function rowsOf(entry: TreeEntry, view: Pick<TreeView, "expanded" | "nameField">): number {
  if (!entry.isDir || !view.expanded.has(entry.path)) return 1;
  const { children = [] } = entry;
  const extra = isCreatingIn(entry, view.nameField) || children.length === 0 ? 1 : 0;
  return children.reduce((rows, child) => rows + rowsOf(child, view), 1 + extra);
}

const isCreatingIn = ({ path }: TreeEntry, field: NameField | undefined) =>
  field !== undefined && field.kind !== "rename" && field.path === path;

interface BranchProps {
  entries: readonly TreeEntry[];
  level: number;
  /** The place of the first entry, counted from the top of the tree. */
  top: number;
  view: TreeView;
}

/** Neighbours in one folder. Those out of view leave only their height. */
export function Branch({ entries, level, top, view }: BranchProps) {
  const drawn: ReactNode[] = [];
  let place = top;
  let skipped = 0;
  const closeGap = () => {
    const gap = skipped > 0 && <div key={`gap ${place}`} style={{ height: skipped * ROW_HEIGHT }} />;
    skipped = 0;
    return gap;
  };
  for (const [at, entry] of entries.entries()) {
    const rows = rowsOf(entry, view);
    const isHeld = view.held.some((path) => path === entry.path || path?.startsWith(`${entry.path}/`));
    if (isHeld || (place < view.end && place + rows > view.first)) {
      drawn.push(
        closeGap(),
        <Entry key={entry.path} entry={entry} level={level} top={place} at={at} of={entries.length} view={view} />,
      );
    } else skipped += rows;
    place += rows;
  }
  drawn.push(closeGap());
  return <Fragment>{drawn}</Fragment>;
}

interface EntryProps {
  entry: TreeEntry;
  level: number;
  top: number;
  /** Its place among its neighbours, and how many they are: not all of them are on the page. */
  at: number;
  of: number;
  view: TreeView;
}

function Entry({ entry, level, top, at, of, view }: EntryProps) {
  const { t, onPress } = view;
  const { path, isDir } = entry;
  const isOpen = isDir && view.expanded.has(path);
  const renaming = view.nameField?.kind === "rename" && view.nameField.path === path ? view.nameField : undefined;
  const [isDropTarget, setIsDropTarget] = useState(false);

  const dropHandlers = isDir && {
    onDragOver(event: DragEvent) {
      if (!holdsFiles(event)) return;
      event.preventDefault();
      event.stopPropagation();
      event.dataTransfer.dropEffect = "copy";
      setIsDropTarget(true);
    },
    onDragLeave(event: DragEvent) {
      event.stopPropagation();
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsDropTarget(false);
    },
    onDrop(event: DragEvent) {
      setIsDropTarget(false);
      view.onDropFiles(event, path);
    },
  };

  return (
    <>
      <Row
        role="treeitem"
        tabIndex={0}
        aria-level={level + 1}
        aria-posinset={at + 1}
        aria-setsize={of}
        aria-expanded={isDir ? isOpen : undefined}
        aria-selected={path === view.active}
        className={styles.row}
        level={level}
        lead={<Icon name={isDir ? "chevron_right" : undefined} small className={styles.chevron} />}
        icon={getFileIcon(entry.name, isDir, isOpen)}
        name={
          renaming ? (
            <InlineName
              aria-label={t("contextMenu.rename")}
              name={getDisplayName(entry.name)}
              onConfirm={(name) => view.onName(renaming, name)}
              onClose={() => view.onNameClose(renaming)}
            />
          ) : (
            <EntryName name={entry.name} t={t} />
          )
        }
        unsaved={!renaming && view.unsaved.has(path) ? t("projectTree.unsaved") : undefined}
        drop={isDropTarget}
        // A folder that is opened by a double click stays open.
        onClick={({ detail: presses }) => !(isDir && presses === 2) && onPress(entry)}
        onFocus={() => view.onFocus(entry)}
        onKeyDown={(event) => pressByKey(event, () => onPress(entry))}
        onContextMenu={(event) => view.onMenu(event, entry)}
        {...dropHandlers}
      />
      {isOpen && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is no branch of a tree
        <div role="group">
          <Branch entries={entry.children ?? []} level={level + 1} top={top + 1} view={view} />
          <BranchEnd folder={entry} level={level + 1} view={view} />
        </div>
      )}
    </>
  );
}

/** Below a folder's entries: the name of a new one, or the word that there are none. */
function BranchEnd({ folder, level, view }: { folder: TreeEntry; level: number; view: TreeView }) {
  const { t, nameField } = view;
  if (nameField && isCreatingIn(folder, nameField)) {
    const isFolder = nameField.kind === "folder";
    return (
      <Row
        className={styles.row}
        level={level}
        lead={<Icon small />}
        icon={isFolder ? "folder" : "draft"}
        name={
          <InlineName
            aria-label={t(isFolder ? "contextMenu.newFolder" : "contextMenu.newFile")}
            onConfirm={(name) => view.onName(nameField, name)}
            onClose={() => view.onNameClose(nameField)}
          />
        }
      />
    );
  }
  if (folder.children?.length) return null;
  return (
    <Row
      className={styles.empty}
      level={level}
      lead={<Icon small />}
      name={t("projectTree.empty")}
      aria-disabled="true"
    />
  );
}

/** The folders that every project has bear names of the author's language; the pointer shows those on the disk. */
function EntryName({ name, t }: { name: string; t: Lookup }) {
  const key = DISPLAY_NAMES.get(name);
  const shown = key ? t(key) : getDisplayName(name);
  if (shown === name) return shown;
  return (
    <Tooltip label={name} placement="right">
      <span>{shown}</span>
    </Tooltip>
  );
}

/** The field of a name lies in its row, and names hold blanks. */
function pressByKey(event: KeyboardEvent, press: () => void) {
  if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " ")) return;
  event.preventDefault();
  press();
}

/** Tabs and texts of the window can be dragged too. */
export const holdsFiles = (event: DragEvent): boolean => event.dataTransfer.types.includes("Files");
