import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { useLayer } from "../kit/layers";
import { MenuEntry, MenuLine, MenuSheet } from "../kit/menu-look";
import { isComposing } from "../shell/keys";
import styles from "./context-menu.module.css";

export type TimelineMenuItem =
  | {
      kind: "action";
      key: string;
      label: string;
      /** What else will happen. */
      hint?: string;
      danger?: boolean;
      disabled?: boolean;
      onPick: () => void;
    }
  | { kind: "separator"; key: string };

interface TimelineContextMenuProps {
  /** Where it was asked for, in the window. */
  x: number;
  y: number;
  items: readonly TimelineMenuItem[];
  onClose: () => void;
  ariaLabel: string;
}

const CONTEXT_MENU_WIDTH_ESTIMATE = 280;
const ITEM_HEIGHT_ESTIMATE = 28;
const SEPARATOR_HEIGHT_ESTIMATE = 5;
const VERTICAL_PADDING_ESTIMATE = 8;

/** The menu under the pointer. It leaves the focus where it is, until an arrow key asks for it. */
export function TimelineContextMenu({ x, y, items, onClose, ariaLabel }: TimelineContextMenuProps) {
  const height = estimateContextMenuHeight(items);
  const sheet = useRef<HTMLDivElement>(null);
  useMenuKeys(sheet);
  const position = clampContextMenuPosition(x, y, CONTEXT_MENU_WIDTH_ESTIMATE, height, innerWidth, innerHeight);
  return createPortal(
    <>
      <MenuBackdrop onClose={onClose} />
      <MenuSheet ref={sheet} aria-label={ariaLabel} className={styles.menu} style={position}>
        {items.map((item) =>
          item.kind === "separator" ? (
            <MenuLine key={item.key} />
          ) : (
            <MenuEntry
              key={item.key}
              danger={item.danger}
              disabled={item.disabled}
              shortcut={item.hint}
              onClick={() => {
                onClose();
                item.onPick();
              }}
            >
              {item.label}
            </MenuEntry>
          ),
        )}
      </MenuSheet>
    </>,
    document.body,
  );
}

/** Lies under what was opened at the pointer: Escape and any press beside it close it, and do nothing else. */
export function MenuBackdrop({ onClose }: { onClose: () => void }) {
  const latestClose = useRef(onClose);
  const isForThis = useRef(useLayer(true));
  useLayoutEffect(() => {
    latestClose.current = onClose;
  });
  useEffect(() => {
    const hearKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || isComposing(event) || !isForThis.current(event)) return;
      event.stopPropagation();
      latestClose.current();
    };
    document.addEventListener("keydown", hearKey, true);
    return () => document.removeEventListener("keydown", hearKey, true);
  }, []);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: for the pointer; the keyboard has Escape
    // biome-ignore lint/a11y/useKeyWithClickEvents: for the pointer; the keyboard has Escape
    <div
      className={styles.backdrop}
      onClick={onClose}
      onContextMenu={(event) => {
        event.preventDefault();
        onClose();
      }}
    />
  );
}

/** Afterwards the focus goes back to where it came from. */
function useMenuKeys(sheet: RefObject<HTMLElement | null>) {
  useLayoutEffect(() => {
    const menu = sheet.current;
    const opener = document.activeElement;
    const hearKey = (event: KeyboardEvent) => {
      const entries = [...(menu?.querySelectorAll<HTMLButtonElement>("button:not(:disabled)") ?? [])];
      const at = entries.indexOf(document.activeElement as HTMLButtonElement);
      const step = { ArrowDown: 1, ArrowUp: -1, Enter: 0 }[event.key];
      if (step === undefined || isComposing(event)) return;
      event.preventDefault();
      event.stopPropagation();
      if (step === 0) entries[at]?.click();
      else entries.at((step > 0 ? at + 1 : Math.max(at, 0) - 1) % entries.length)?.focus();
    };
    document.addEventListener("keydown", hearKey, true);
    return () => {
      document.removeEventListener("keydown", hearKey, true);
      if (menu?.contains(document.activeElement) && opener instanceof HTMLElement)
        opener.focus({ preventScroll: true });
    };
  }, [sheet]);
}

export const estimateContextMenuHeight = (items: readonly TimelineMenuItem[]): number =>
  items.reduce(
    (height, { kind }) => height + (kind === "separator" ? SEPARATOR_HEIGHT_ESTIMATE : ITEM_HEIGHT_ESTIMATE),
    VERTICAL_PADDING_ESTIMATE,
  );

/** Inside the window, as far as the menu fits; never beyond its upper left corner. */
export const clampContextMenuPosition = (
  x: number,
  y: number,
  width: number,
  height: number,
  windowWidth: number,
  windowHeight: number,
) => ({
  left: Math.max(0, Math.min(x, windowWidth - width)),
  top: Math.max(0, Math.min(y, windowHeight - height)),
});
