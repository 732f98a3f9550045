/*
 * Holds which menu is open and where the focus was before it opened. Each render builds the menus
 * anew from the store, and the open one is drawn as a dropdown that reports back through
 * callbacks. An entry that runs closes its menu first, which returns the focus, and acts after
 * that; undo and redo are handed the remembered element too.
 */
import { useEffect, useRef, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { pickProject } from "../projects/use-open-project";
import { detectIsMac } from "../shortcuts/detect-is-mac";
import { dispatchEditCommand } from "./edit-command";
import { importWord } from "./import-word";
import { useMenuDialogs } from "./menu-dialogs";
import { MenuDropdown } from "./menu-dropdown";
import { type TopMenu, topMenus } from "./menus";
import { closeProject, saveEverything } from "./save-everything";
import styles from "./top-bar.module.css";

/** File, Edit, View, Help. At most one of them is open. */
export function MenuBar() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const bar = useRef<HTMLElement>(null);
  /** Where the author was writing: the open menu takes the focus from there. */
  const focusedBefore = useRef<Element | null>(null);
  const [openMenu, setOpenMenu] = useState<TopMenu["key"] | null>(null);
  // The selector builds a new object each time, so useShallow compares the fields; the bar then
  // renders again only when one of these four changes, not on any change of the store.
  const menuState = useAppStore(
    useShallow(({ currentProject, activeFilePath, mainView, splitDirection }) => ({
      currentProject,
      activeFilePath,
      mainView,
      splitDirection,
    })),
  );

  useEffect(() => {
    if (!openMenu) return;
    const hearPress = (event: PointerEvent) => {
      // Presses inside the bar are left to the triggers and entries. If a press on the open menu's
      // trigger closed it here, the click that follows would open it again. The focus is not put
      // back, since the press itself decides where it goes.
      if (!bar.current?.contains(event.target as Node)) setOpenMenu(null);
    };
    // The capture phase hears the press even where an element further down stops it from bubbling.
    document.addEventListener("pointerdown", hearPress, true);
    return () => document.removeEventListener("pointerdown", hearPress, true);
  }, [openMenu]);

  const commands = {
    openProject: pickProject,
    closeProject: () => closeProject(useAppStore),
    save: () => saveEverything(useAppStore),
    importWord: () => importWord(useAppStore),
    showExport: () => useMenuDialogs.setState({ open: "export" }),
    showShortcuts: () => useMenuDialogs.setState({ open: "shortcuts" }),
    // The ref is read when the command runs, not when the menus are built.
    undo: () => dispatchEditCommand("undo", focusedBefore.current),
    redo: () => dispatchEditCommand("redo", focusedBefore.current),
  };
  // The subscribed fields lie over a full snapshot, which supplies the store's actions. A new
  // field that topMenus depends on must also join the selector above, or the menus can show an old
  // value.
  const menus = topMenus({ ...useAppStore.getState(), ...menuState }, commands, t, detectIsMac());
  const switchMenu = (step: 1 | -1) => {
    const at = menus.findIndex(({ key }) => key === openMenu);
    // With four menus, a step right from the last gives 4 % 4 = 0, the first; a step left from the
    // first gives -1 % 4 = -1, which at() reads as the last.
    setOpenMenu(menus.at((at + step) % menus.length)?.key ?? null);
  };
  /** Before anything that the menu opens: a dialog gives the focus back to where it found it. */
  const close = () => {
    const before = focusedBefore.current;
    if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
    setOpenMenu(null);
  };
  const pressTrigger = (key: TopMenu["key"]) => {
    // Remembered only when no menu is open yet: later the active element is the dropdown itself,
    // and close would have nowhere useful to return to.
    if (!openMenu) focusedBefore.current = document.activeElement;
    setOpenMenu(openMenu === key ? null : key);
  };

  return (
    <nav ref={bar} className={styles.menus} aria-label="Main Menu">
      {menus.map(({ key, label, items }) => (
        <div key={key}>
          <button
            type="button"
            aria-haspopup="menu"
            aria-expanded={openMenu === key}
            // The focus stays where the author was writing.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => pressTrigger(key)}
            onPointerEnter={() => openMenu && setOpenMenu(key)}
          >
            {label}
          </button>
          {openMenu === key && (
            <MenuDropdown
              items={items}
              onClose={close}
              onPrevMenu={() => switchMenu(-1)}
              onNextMenu={() => switchMenu(1)}
            />
          )}
        </div>
      ))}
    </nav>
  );
}
