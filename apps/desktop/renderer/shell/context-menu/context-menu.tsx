/*
 * Draws a menu at a point of the window, keeps it inside the edges and moves the focus through its
 * entries. On opening it is measured and placed before painting, then its first enabled entry
 * takes the focus. Listeners on the document close it on Escape or a press beside it, while
 * `moveFocus` handles the keys inside. The caller owns whether it is shown: each way of closing
 * only calls `onClose`.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import type { IconName } from "../../kit/icon";
import { useLayer } from "../../kit/layers";
import { MenuEntry, MenuLine, MenuSheet } from "../../kit/menu-look";
import styles from "./context-menu.module.css";

export type ContextMenuItem =
  | { type: "item"; label: string; icon?: IconName; danger?: boolean; disabled?: boolean; onClick: () => void }
  | { type: "separator" };

interface ContextMenuProps {
  /** Where it was asked for, in the window. */
  x: number;
  y: number;
  /**
   * Labels serve as keys, so two entries of one menu need different ones.
   */
  items: readonly ContextMenuItem[];
  onClose: () => void;
}

/** Pixels between the menu and the edge that it would have passed. */
const EDGE_MARGIN = 4;

/** What can be done with the thing under the pointer. The focus returns to that thing when the menu goes. */
export function ContextMenu({ x, y, items, onClose }: ContextMenuProps) {
  const sheet = useRef<HTMLDivElement>(null);
  const latestClose = useRef(onClose);
  const isForThis = useRef(useLayer(true));
  // The document's listeners are added only once, and through this ref they still call the newest
  // `onClose`.
  useLayoutEffect(() => {
    latestClose.current = onClose;
  });

  useLayoutEffect(() => {
    const menu = sheet.current;
    if (!menu) return;
    const { width, height } = menu.getBoundingClientRect();
    // In a window 1000 pixels wide, a menu of 200 asked for at 900 is put at 796.
    menu.style.left = `${x + width > innerWidth ? innerWidth - width - EDGE_MARGIN : x}px`;
    menu.style.top = `${y + height > innerHeight ? innerHeight - height - EDGE_MARGIN : y}px`;

    // Must be read before the focus moves into the menu. When `x` or `y` changes, the cleanup
    // first gives the focus back, so this finds the outer element again and not an entry.
    const asked = document.activeElement;
    entriesOf(menu)[0]?.focus();
    return () => {
      if (asked instanceof HTMLElement) asked.focus();
    };
  }, [x, y]);

  // Before anybody else hears them: the press or key that closes the menu does nothing besides.
  useEffect(() => {
    const hearPress = (event: PointerEvent) => {
      if (!sheet.current?.contains(event.target as Node)) latestClose.current();
    };
    const hearKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== "Escape" || !isForThis.current(event)) return;
      // Caught on the way down, so the Escape does not reach handlers further in, nor a dialog
      // that listens on the window.
      event.stopPropagation();
      latestClose.current();
    };
    document.addEventListener("pointerdown", hearPress, true);
    document.addEventListener("keydown", hearKey, true);
    return () => {
      document.removeEventListener("pointerdown", hearPress, true);
      document.removeEventListener("keydown", hearKey, true);
    };
  }, []);

  // The portal moves only the elements: React events from the menu still bubble to the component
  // that draws it.
  return createPortal(
    <MenuSheet ref={sheet} className={styles.menu} onKeyDown={(event) => moveFocus(event, onClose)}>
      {items.map((item, at) =>
        item.type === "separator" ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing else to be known by
          <MenuLine key={at} />
        ) : (
          <MenuEntry
            key={item.label}
            icon={item.icon}
            danger={item.danger}
            disabled={item.disabled}
            onClick={() => {
              item.onClick();
              onClose();
            }}
          >
            {item.label}
          </MenuEntry>
        ),
      )}
    </MenuSheet>,
    document.body,
  );
}

/**
 * Asked for anew at each key, so the arrows skip whatever is disabled at that moment.
 */
const entriesOf = (menu: HTMLElement) => [...menu.querySelectorAll<HTMLButtonElement>("button:not(:disabled)")];

function moveFocus(event: KeyboardEvent<HTMLElement>, onClose: () => void) {
  // Tab is not in the table below, so its default is not prevented.
  if (event.key === "Tab") onClose();
  const entries = entriesOf(event.currentTarget);
  const at = entries.indexOf(document.activeElement as HTMLButtonElement);
  // The arrows wrap: of three entries, down from 2 gives 0 and up from 0 gives 2. If no entry has
  // the focus, `at` is -1, and down gives the first and up the last.
  const next = {
    ArrowDown: at + 1 < entries.length ? at + 1 : 0,
    ArrowUp: at > 0 ? at - 1 : entries.length - 1,
    Home: 0,
    End: entries.length - 1,
  }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  entries[next]?.focus();
}
