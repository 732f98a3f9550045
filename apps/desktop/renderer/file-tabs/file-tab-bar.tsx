/*
 * Draws the strip of open tabs, the split button and the context menu of a tab. The bar itself
 * follows only the ids and their order, while each tab reads its own name and marks from the
 * store. The bar holds what passes quickly, namely the drag, its target and the open menu;
 * opening, closing and reordering go to the store.
 */
import { type DOMAttributes, type MouseEvent, useEffect, useRef, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { classNames } from "../kit/class-names";
import { Icon, type IconName } from "../kit/icon";
import { IconButton } from "../kit/icon-button";
import { type I18n, useI18n } from "../locales/use-i18n";
import { getFileIcon } from "../project-files/tree-entries";
import { ContextMenu } from "../shell/context-menu/context-menu";
import type { AppState } from "../store/app-store";
import { type FileTab, isUnsaved } from "../store/file-tabs/file-tab";
import { useAppStore } from "../store/use-app-store";
import styles from "./file-tab-bar.module.css";
import { tabMenuItems } from "./tab-menu";

/** The open files, and the button that splits the view of them. */
export function FileTabBar() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // The selector makes a new array at each call, so the ids are compared one by one. The bar is
  // drawn again when a tab opens, closes or moves, but not when a text changes.
  const tabs = useAppStore(useShallow((state) => state.openFiles.map((tab) => tab.id)));
  const [menu, setMenu] = useState<{ x: number; y: number; path: string }>();
  // Positions in the strip, not ids. Position 0 is the first tab, so a missing drag has to be told
  // by undefined and not by a falsy value.
  const [dragged, setDragged] = useState<number>();
  const [dropTarget, setDropTarget] = useState<number>();
  if (tabs.length === 0) return null;

  // Runs after a drop on a tab and again at the end of the drag, which also comes when the tab is
  // let go elsewhere. The second run changes nothing.
  const endDrag = () => {
    setDragged(undefined);
    setDropTarget(undefined);
  };
  return (
    <div className={styles.bar}>
      <div ref={scrollSideways} role="tablist" aria-label={t("editor.openFiles")} className={styles.strip}>
        {tabs.map((id, at) => (
          <Tab
            key={id}
            id={id}
            t={t}
            isDropTarget={at === dropTarget}
            onMenu={(event, path) => {
              event.preventDefault();
              setMenu({ x: event.clientX, y: event.clientY, path });
            }}
            drag={{
              onDragStart(event) {
                event.dataTransfer.effectAllowed = "move";
                setDragged(at);
              },
              onDragOver(event) {
                // A browser allows a drop only where dragover was prevented. Something dragged in
                // from outside the strip leaves `dragged` undefined, so no tab offers itself as
                // its target.
                if (dragged === undefined) return;
                event.preventDefault();
                setDropTarget(at);
              },
              onDragLeave: () => setDropTarget(undefined),
              onDrop(event) {
                event.preventDefault();
                // The first tab dropped on the third calls reorderTabs(0, 2). A tab dropped on
                // itself stays where it is.
                if (dragged !== undefined && dragged !== at) useAppStore.getState().reorderTabs(dragged, at);
                endDrag();
              },
              onDragEnd: endDrag,
            }}
          />
        ))}
      </div>
      <SplitButton t={t} />
      {menu && (
        <ContextMenu
          x={menu.x}
          y={menu.y}
          items={tabMenuItems(useAppStore, menu.path, t)}
          onClose={() => setMenu(undefined)}
        />
      )}
    </div>
  );
}

interface TabProps {
  id: string;
  t: I18n["t"];
  isDropTarget: boolean;
  onMenu: (event: MouseEvent, path: string) => void;
  drag: Pick<DOMAttributes<HTMLElement>, "onDragStart" | "onDragOver" | "onDragLeave" | "onDrop" | "onDragEnd">;
}

function Tab({ id, t, isDropTarget, onMenu, drag }: TabProps) {
  const { path, name, isDirty, isActive, isPinned } = useAppStore(useShallow((state) => shownTab(state, id)));
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // A tab can become active while it is out of view. "nearest" scrolls no further than needed
    // and leaves a tab that is in full view where it is.
    if (isActive) element.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [isActive]);

  const close = () => useAppStore.getState().requestCloseFile(path);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the window's own shortcuts change and close tabs
    <div
      ref={element}
      role="tab"
      tabIndex={isActive ? 0 : -1}
      aria-selected={isActive}
      className={classNames(styles.tab, isPinned && styles.pinned)}
      data-drop={isDropTarget || undefined}
      draggable
      {...drag}
      onClick={() => {
        const { openFile, requestKeyboard } = useAppStore.getState();
        openFile(path, name, "");
        requestKeyboard(path);
      }}
      onMouseDown={(event) => {
        // The middle button would begin to scroll the strip.
        if (event.button === 1) event.preventDefault();
      }}
      onMouseUp={(event) => {
        // Under Linux, it would paste the selected text into the editor, which still has the keyboard.
        if (event.button === 1) event.preventDefault();
      }}
      onAuxClick={(event) => {
        // This event also comes for the right button, which opens the menu. Button 1 is the middle
        // one.
        if (event.button === 1) close();
      }}
      onContextMenu={(event) => onMenu(event, path)}
    >
      {isPinned && <Icon name="push_pin" small />}
      <Icon name={getTabIcon({ name })} small />
      <span className={styles.name}>{name}</span>
      {isDirty && (
        <span role="img" aria-label={t("editor.unsaved")} className={styles.unsaved}>
          ●
        </span>
      )}
      {!isPinned && (
        <IconButton
          icon="close"
          label={t("editor.closeTab", { name })}
          tabIndex={isActive ? 0 : -1}
          onClick={(event) => {
            // Otherwise the click would reach the tab around the button as well, and its handler
            // would open the very file that is to close.
            event.stopPropagation();
            close();
          }}
        />
      )}
    </div>
  );
}

/** Only what the strip shows of a tab: it is not drawn again at every key in an editor. */
function shownTab({ openFiles, activeFilePath, pinnedPaths }: AppState, id: string) {
  // The selector can run for an id whose tab has just closed, before the strip has dropped it. It
  // then gives an empty path and name instead of failing.
  const tab = openFiles.find((each) => each.id === id);
  return {
    path: tab?.path ?? "",
    name: tab?.name ?? "",
    isDirty: tab !== undefined && isUnsaved(tab),
    isActive: tab?.path === activeFilePath,
    isPinned: tab !== undefined && pinnedPaths.has(tab.path),
  };
}

export function getTabIcon({ name }: Pick<FileTab, "name">): IconName {
  const icon = getFileIcon(name, false, false);
  // Only the tree tells films apart: their tab shows no film.
  return icon === "movie" ? "draft" : icon;
}

function SplitButton({ t }: { t: I18n["t"] }) {
  // Any kind of split counts, also one that the tab menu has made. The button closes it, and opens
  // the outline only when nothing is split.
  const isSplit = useAppStore((state) => state.splitDirection !== "none");
  return (
    <IconButton
      icon="view_sidebar"
      label={t(isSplit ? "fileEditor.closeSplit" : "fileEditor.splitOutline")}
      onClick={() => useAppStore.getState().setSplit(isSplit ? "none" : "outline")}
    />
  );
}

/** A wheel that turns up and down moves the strip sideways where it is too narrow for all tabs. */
function scrollSideways(strip: HTMLElement | null) {
  const turn = (event: WheelEvent) => {
    // A wheel that already turns sideways is left to the browser, as is every turn while all tabs
    // fit. With a strip 600 wide, tabs 900 wide and a turn of 100, the strip moves by 100.
    if (!strip || event.deltaX !== 0 || strip.scrollWidth <= strip.clientWidth) return;
    event.preventDefault();
    strip.scrollLeft += event.deltaY;
  };
  // React's own listeners cannot keep the wheel from scrolling anything else.
  strip?.addEventListener("wheel", turn, { passive: false });
  // The cleanup has to name the same function that was added, or the listener would stay on the
  // element.
  return () => strip?.removeEventListener("wheel", turn);
}
