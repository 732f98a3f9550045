/*
 * Draws the entries of one menu and answers the keys while it is open. The focus stays on the
 * sheet, and the mark, an index into items, moves by arrow key or pointer and is told to assistive
 * technology through aria-activedescendant. Enter, Space and a click all end in run; the left and
 * right arrows are passed to the bar, which opens another menu in place of this one.
 */
import { type KeyboardEvent, useEffect, useId, useRef, useState } from "react";
import { useLayer } from "../../kit/layers";
import { MenuEntry, MenuLine, MenuSheet } from "../../kit/menu-look";
import type { MenuAction, MenuEntryRecord } from "./menus";
import styles from "./top-bar.module.css";

interface MenuDropdownProps {
  items: readonly MenuEntryRecord[];
  onClose: () => void;
  onPrevMenu: () => void;
  onNextMenu: () => void;
}

/**
 * Lies outside the indexes of items, so items[NO_MARK] is undefined and Enter without a mark does
 * nothing.
 */
const NO_MARK = -1;

/** An open menu of the top bar. It holds the focus itself; a mark says which entry the keys point at. */
export function MenuDropdown({ items, onClose, onPrevMenu, onNextMenu }: MenuDropdownProps) {
  const id = useId();
  const sheet = useRef<HTMLDivElement>(null);
  const isForThis = useLayer(true);
  const [mark, setMark] = useState(NO_MARK);
  // Without the focus on the sheet, onKeyDown would hear no keys. The bar mounts a new dropdown
  // for each menu, so this runs again, and the mark starts empty, after a switch.
  useEffect(() => sheet.current?.focus(), []);

  const run = (item: MenuAction) => {
    // Closing comes first because it returns the focus to the author's place: the handler may open
    // a dialog or act on the focused editor.
    onClose();
    item.handler();
  };
  const hearKey = (event: KeyboardEvent) => {
    const marked = items[mark];
    const answers = new Map([
      ["ArrowDown", () => setMark(neighbour(items, mark, 1))],
      ["ArrowUp", () => setMark(neighbour(items, mark, -1))],
      ["ArrowLeft", onPrevMenu],
      ["ArrowRight", onNextMenu],
      ["Enter", () => isEnabled(marked) && run(marked)],
      [" ", () => isEnabled(marked) && run(marked)],
      ["Escape", onClose],
    ]);
    const answer = answers.get(event.key);
    // Keys without an answer here, or meant for another layer, go on untouched; the rest are
    // stopped below so that the page does not scroll or act on them as well.
    if (!answer || !isForThis(event.nativeEvent)) return;
    event.preventDefault();
    event.stopPropagation();
    answer();
  };

  return (
    <MenuSheet
      ref={sheet}
      className={styles.dropdown}
      tabIndex={-1}
      aria-activedescendant={mark === NO_MARK ? undefined : `${id}-${mark}`}
      onKeyDown={hearKey}
    >
      {items.map((item, at) =>
        item.type === "separator" ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing else to be known by
          <MenuLine key={at} />
        ) : (
          <MenuEntry
            key={item.label}
            id={`${id}-${at}`}
            tabIndex={-1}
            shortcut={item.shortcut}
            disabled={item.disabled}
            data-highlighted={at === mark ? "" : undefined}
            onPointerEnter={() => setMark(at)}
            onPointerLeave={() => setMark(NO_MARK)}
            onClick={() => run(item)}
          >
            {item.label}
          </MenuEntry>
        ),
      )}
    </MenuSheet>
  );
}

const isEnabled = (item: MenuEntryRecord | undefined): item is MenuAction => item?.type === "action" && !item.disabled;

/** The enabled entry after or before the marked one, around both ends. */
export function neighbour(items: readonly MenuEntryRecord[], mark: number, step: 1 | -1): number {
  // Indexes into items, with separators and disabled entries left out: a File menu without a
  // project or file gives [0, 1, 2, 5].
  const enabled = items.flatMap((item, at) => (isEnabled(item) ? [at] : []));
  const place = enabled.indexOf(mark);
  // Without a mark, or with the pointer's mark on a disabled entry, down starts at the first
  // enabled entry and up at the last. If nothing is enabled, at() finds nothing and the mark stays
  // off.
  if (place === -1) return enabled.at(step === 1 ? 0 : -1) ?? NO_MARK;
  // With [0, 1, 2, 5], down from 5 gives (3 + 1) % 4 = 0, so entry 0; up from 0 gives -1, so entry
  // 5.
  return enabled.at((place + step) % enabled.length) ?? NO_MARK;
}
