/*
 * Draws the project's folder as a tree and turns what the author does there into calls on two
 * helpers: a listing that holds the entries and open folders, and changes that act on the disk
 * through it. `ProjectTree` picks the project and the unsaved paths; `FolderTree` keeps the
 * passing state, such as the menu, the name field, the focus and the drop mark. All of it goes
 * down to the rows in one `view` object, whose callbacks lead back here. Paths in the tree begin
 * at the project folder, while tabs carry full ones.
 */
import { type DragEvent, type MouseEvent, memo, useDeferredValue, useEffect, useMemo, useState } from "react";
import { useStore } from "zustand";
import { IconButton } from "../kit/icon-button";
import { useLinesInView } from "../kit/lines-in-view";
import { SidePanel } from "../kit/side-panel";
import { useI18n } from "../locales/use-i18n";
import { ContextMenu } from "../shell/context-menu/context-menu";
import { TOOL_EVENT } from "../shell/tool-events/handle-tool-event";
import type { AppState } from "../store/app-store";
import { isUnsaved } from "../store/file-tabs/file-tab";
import { normalizePath } from "../store/project/project-paths";
import { useAppStore } from "../store/use-app-store";
import { openProjectFile } from "./open-project-file";
import styles from "./project-tree.module.css";
import { createTreeChanges } from "./tree-changes";
import { ROOT_PATH, type TreeEntry } from "./tree-entries";
import { createTreeListing } from "./tree-listing";
import { type NameField, treeMenuItems } from "./tree-menu";
import { Branch, holdsFiles, ROW_HEIGHT, rowsOf, type TreeView } from "./tree-rows";

/** The files of the open project. */
export function ProjectTree() {
  const path = useAppStore((state) => state.currentProject?.path);
  // The marks of unsaved files can wait for the key that has changed them.
  const unsaved = useDeferredValue(useAppStore(pathsOfUnsaved));
  // The key makes a new tree for another project, so no listing, open menu or half-typed name
  // passes over from the last one.
  return path && <FolderTree key={path} unsavedPaths={unsaved} />;
}

/**
 * With `memo` and a plain text as its prop, the tree is not drawn again merely because its parent
 * was.
 */
const FolderTree = memo(function FolderTree({ unsavedPaths }: { unsavedPaths: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Both are made once and stay for the life of the component. The changes get this very listing,
  // so they work on the entries that are shown.
  const [{ listing, changes }] = useState(() => {
    const listing = createTreeListing(useAppStore);
    return { listing, changes: createTreeChanges(useAppStore, listing) };
  });
  const { tree, expanded, showProject, refresh, toggle, expand, leave } = useStore(listing);
  const projectName = useAppStore((state) => state.currentProject?.name);
  const unsaved = useMemo(() => new Set(unsavedPaths.split("\n")), [unsavedPaths]);
  // Undefined while a page is in front, so no row counts as active then, even though a file tab is
  // still remembered.
  const active = useAppStore((state) =>
    state.mainView === "files" && state.activeFilePath !== null ? treePath(state, state.activeFilePath) : undefined,
  );
  const [menu, setMenu] = useState<{ x: number; y: number; entry: TreeEntry }>();
  const [nameField, setNameField] = useState<NameField>();
  const [focused, setFocused] = useState<string>();
  const [isDropTarget, setIsDropTarget] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the folder is read again under its new name
  useEffect(() => {
    void showProject();
  }, [showProject, projectName]);
  // Runs the listing's `leave` when the tree goes away.
  useEffect(() => leave, [leave]);
  useEffect(() => {
    const hear = ({ detail }: CustomEventInit<{ type: string }>) => {
      // Files can also change through tools, outside the tree's own actions; the folder is read
      // again after these two events.
      if (detail?.type === "file:changed" || detail?.type === "image:created") void refresh();
    };
    window.addEventListener(TOOL_EVENT, hear);
    return () => window.removeEventListener(TOOL_EVENT, hear);
  }, [refresh]);

  // There is no root until the folder has been read. The hook below must still run at every
  // drawing, so it gets 0 rows, and the early return comes after it.
  const [root] = tree ?? [];
  const { list, first, end } = useLinesInView(root ? rowsOf(root, { expanded, nameField }) : 0, ROW_HEIGHT);
  if (!tree || !root) return null;

  const openMenu = (event: MouseEvent, entry: TreeEntry) => {
    event.preventDefault();
    // Otherwise the event would reach the list around the rows, whose own handler would replace
    // this entry with the root.
    event.stopPropagation();
    setMenu({ x: event.clientX, y: event.clientY, entry });
  };
  const dropFiles = (event: DragEvent, folder: string) => {
    event.preventDefault();
    // A drop on a folder's row must not reach the list as well, or the files would also be
    // imported into the root.
    event.stopPropagation();
    setIsDropTarget(false);
    // A dropped item may have no path on the disk; those come back as empty texts and are left
    // out.
    const paths = [...event.dataTransfer.files].map((file) => useAppStore.desktop.pathForFile(file));
    void changes.importFiles(
      folder,
      paths.filter((path) => path !== ""),
    );
  };
  const view: TreeView = {
    t,
    first,
    end,
    expanded,
    nameField,
    held: [focused, nameField?.path],
    unsaved,
    active,
    onPress: (entry) => void (entry.isDir ? toggle(entry.path) : openEntry(entry.path)),
    onFocus: (entry) => setFocused(entry.path),
    onMenu: openMenu,
    onDropFiles: dropFiles,
    onName: (field, name) =>
      field.kind === "rename"
        ? changes.rename(field.path, name)
        : changes.create(field.path, name, field.kind === "folder"),
    // Clears only the field that reports its end. If another one has been opened meanwhile, a late
    // answer for the first leaves it standing.
    onNameClose: (field) => setNameField((current) => (current === field ? undefined : current)),
  };

  return (
    <SidePanel
      aria-label={t("projectTree.ariaLabel")}
      head={
        <>
          {t("projectTree.title")}
          <IconButton icon="refresh" label={t("projectTree.refresh")} onClick={() => void refresh()} />
        </>
      }
    >
      <div
        role="tree"
        tabIndex={-1}
        aria-label={t("projectTree.ariaLabel")}
        className={styles.list}
        data-drop={isDropTarget || undefined}
        onContextMenu={(event) => openMenu(event, root)}
        onDragOver={(event) => {
          if (!holdsFiles(event)) return;
          // The browser allows a drop only where the drag-over event is cancelled. Drags without
          // files return earlier and are not accepted.
          event.preventDefault();
          event.dataTransfer.dropEffect = "copy";
          setIsDropTarget(true);
        }}
        onDragLeave={(event) => {
          // This event also fires when the pointer passes from the list to a row inside it; the
          // mark goes only when the pointer is really outside.
          if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsDropTarget(false);
        }}
        onDrop={(event) => dropFiles(event, ROOT_PATH)}
      >
        <div ref={list}>
          <Branch entries={tree} level={0} top={0} view={view} />
        </div>
      </div>
      {menu && (
        <ContextMenu
          x={menu.x}
          y={menu.y}
          items={treeMenuItems(menu.entry, t, {
            typeName(field) {
              // The field for a new thing stands among the folder's children, so the folder must
              // be open to show it. A renamed entry is already in view.
              if (field.kind !== "rename") void expand(field.path);
              setNameField(field);
            },
            remove: (entry) => void changes.remove(entry),
            reveal: changes.reveal,
          })}
          onClose={() => setMenu(undefined)}
        />
      )}
    </SidePanel>
  );
});

function openEntry(path: string) {
  const project = useAppStore.getState().currentProject;
  // Entry paths begin with "/", so they are simply appended: "/长夜" and "/卷一/001.md" give
  // "/长夜/卷一/001.md".
  if (project) return openProjectFile(useAppStore, normalizePath(project.path + path));
}

/** Where a tab's file stands in the tree. A file from elsewhere has no place there. */
function treePath({ currentProject }: AppState, tabPath: string): string {
  const folder = normalizePath(currentProject?.path ?? "");
  return tabPath.startsWith(folder) ? tabPath.slice(folder.length) : tabPath;
}

/** A text, so that the tree is drawn again when another file joins them and not at every key. */
const pathsOfUnsaved = (state: AppState): string =>
  state.openFiles
    .filter(isUnsaved)
    .map((tab) => treePath(state, tab.path))
    .join("\n");
