/*
 * Renders two formatting toolbars for one Tiptap editor: a fixed row for headings, marks, lists
 * and blocks, and a bubble that floats over selected text. Both read the active formats through
 * useEditorState and turn a press into a command chain that focuses the editor first. The marks
 * they share are defined once, so toggle, active name, icon and label stay together. The bubble is
 * measured in the browser after it is drawn, and stays away while a press that began in the text
 * is still held.
 */
import type { ChainedCommands, Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { type MouseEvent, memo, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { Button } from "../kit/button";
import type { IconName } from "../kit/icon";
import { IconButton } from "../kit/icon-button";
import { Tooltip } from "../kit/tooltip";
import { calcPos } from "../kit/tooltip-position";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./toolbars.module.css";

/**
 * `run` just appends its toggle to the chain it is given; the caller starts the chain, focuses and
 * finally calls `run()`, without which nothing happens. `active` is the name asked of
 * `editor.isActive` and also the React key, so it must be unique within a list. `label` is a
 * locale key, not a text to show.
 */
interface MenuItem {
  run: (chain: ChainedCommands) => ChainedCommands;
  active: string;
  icon: IconName;
  label: string;
}

const bold: MenuItem = {
  run: (chain) => chain.toggleBold(),
  active: "bold",
  icon: "format_bold",
  label: "editor.bold",
};
const italic: MenuItem = {
  run: (chain) => chain.toggleItalic(),
  active: "italic",
  icon: "format_italic",
  label: "editor.italic",
};
const strike: MenuItem = {
  run: (chain) => chain.toggleStrike(),
  active: "strike",
  icon: "strikethrough_s",
  label: "editor.strikethrough",
};

const menuItems: readonly MenuItem[] = [
  bold,
  italic,
  strike,
  { run: (chain) => chain.toggleCodeBlock(), active: "codeBlock", icon: "code_blocks", label: "editor.codeBlock" },
  { run: (chain) => chain.toggleBlockquote(), active: "blockquote", icon: "format_quote", label: "editor.quote" },
  {
    run: (chain) => chain.toggleBulletList(),
    active: "bulletList",
    icon: "format_list_bulleted",
    label: "editor.bulletList",
  },
  {
    run: (chain) => chain.toggleOrderedList(),
    active: "orderedList",
    icon: "format_list_numbered",
    label: "editor.orderedList",
  },
];

const HEADINGS = [1, 2, 3] as const;

/** A press leaves keyboard and selection in the text. The middle button would paste into it under Linux. */
const keepFocus = (event: MouseEvent) => {
  // Preventing the default of mousedown stops the focus from moving but not the click that
  // follows, so `onClick` still runs.
  if (event.button === 0) event.preventDefault();
};

/**
 * With `memo`, a parent that draws again with the same editor does not redraw this; changes inside
 * the editor arrive through `useEditorState`.
 */
export const FormattingToolbar = memo(function FormattingToolbar({ editor }: { editor: Editor }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const active = useEditorState({
    editor,
    // One flat list, headings first and then the menu items, so the buttons below must index it in
    // that order. With three headings, bold is at 3 + 0 and the quote, fifth in `menuItems`, at 3
    // + 4 = 7.
    selector: () => [
      ...HEADINGS.map((level) => editor.isActive("heading", { level })),
      ...menuItems.map((item) => editor.isActive(item.active)),
    ],
  });
  return (
    <div className={styles.toolbar} role="toolbar" aria-label="Formatting">
      {HEADINGS.map((level, at) => (
        <Tooltip key={level} label={t("editor.heading", { level: String(level) })} placement="bottom">
          <Button
            quiet
            small
            className={styles.heading}
            aria-pressed={active[at]}
            onMouseDown={keepFocus}
            onClick={() => editor.chain().focus().toggleHeading({ level }).run()}
          >
            H{level}
          </Button>
        </Tooltip>
      ))}
      <hr />
      {menuItems.map((item, at) => (
        <IconButton
          key={item.active}
          icon={item.icon}
          label={t(item.label)}
          aria-pressed={active[HEADINGS.length + at]}
          onMouseDown={keepFocus}
          onClick={() => item.run(editor.chain().focus()).run()}
        />
      ))}
    </div>
  );
});

const items: readonly MenuItem[] = [
  bold,
  italic,
  strike,
  { run: (chain) => chain.toggleCode(), active: "code", icon: "code", label: "editor.inlineCode" },
];

/** Stands over the selected text. */
export function BubbleToolbar({ editor }: { editor: Editor }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const bubble = useRef<HTMLDivElement>(null);
  const isSelecting = useIsSelecting(editor);
  const { active, from, to, isShown } = useEditorState({
    editor,
    // A bare cursor has `from === to` and shows nothing. The line break given to `textBetween`
    // stands between blocks, so a selection over two empty paragraphs reads as a lone break, is
    // trimmed to nothing and brings up no bubble either.
    selector: () => {
      const { selection, doc } = editor.state;
      const { from, to } = selection;
      return {
        from,
        to,
        isShown: editor.isFocused && from !== to && doc.textBetween(from, to, "\n").trim() !== "",
        active: items.map((item) => editor.isActive(item.active)),
      };
    },
  });

  // There is no dependency list on purpose of measuring anew: text, selection or the bubble's size
  // may differ after any render. The listeners are replaced along with it, so `place` never works
  // with an old `from` or `to`. As a layout effect it sets the position before the browser paints.
  useLayoutEffect(() => {
    const element = bubble.current;
    if (!element || from === to) return;
    const place = () => {
      // A destroyed editor has no view to measure, and a scroll or resize can still arrive before
      // the listeners are gone.
      if (editor.isDestroyed) return;
      // The side argument matters where a line wraps: 1 measures towards the text after `from` and
      // -1 towards the text before `to`, so both ends are taken from lines that hold selected
      // text.
      const first = editor.view.coordsAtPos(from, 1);
      const last = editor.view.coordsAtPos(to, -1);
      // With a first line from 100 to 120, an end whose top is 100 is on the same line, and one
      // whose top is 124 is on a later line.
      const isOneLine = last.top < first.bottom;
      const right = isOneLine ? last.right : editor.view.dom.getBoundingClientRect().right;
      // The width is kept from going below zero, since the end can lie to the left of the start,
      // as in right-to-left text.
      const anchor = new DOMRect(first.left, first.top, Math.max(0, right - first.left), first.bottom - first.top);
      // A selection over several lines has its toolbar where it begins.
      const shown = isOneLine ? anchor : new DOMRect(first.left, first.top, element.offsetWidth, anchor.height);
      const { x, y } = calcPos(shown, "top", element.offsetWidth, element.offsetHeight);
      element.style.left = `${x}px`;
      element.style.top = `${y}px`;
      // The bubble hangs in the body, so the box around the editor does not clip it. It is hidden
      // by hand once the first selected line has left that box: a line that ends at 90 is out of a
      // box that begins at 100.
      const room = editor.view.dom.parentElement?.getBoundingClientRect();
      element.hidden = !!room && (first.bottom < room.top || first.top > room.bottom);
    };
    place();
    // Scroll events of inner elements do not bubble, so the capture phase is needed to hear of
    // them here.
    document.addEventListener("scroll", place, true);
    window.addEventListener("resize", place);
    return () => {
      document.removeEventListener("scroll", place, true);
      window.removeEventListener("resize", place);
    };
  });

  if (!isShown || isSelecting) return null;
  return createPortal(
    <div ref={bubble} className={styles.bubble}>
      {items.map((item, at) => (
        <Button
          key={item.active}
          quiet
          small
          className={styles.square}
          icon={item.icon}
          aria-label={t(item.label)}
          aria-pressed={active[at]}
          onMouseDown={(event) => {
            // The toggle runs on the press itself, and for the main button alone.
            if (event.button !== 0) return;
            event.preventDefault();
            item.run(editor.chain().focus()).run();
          }}
        />
      ))}
    </div>,
    document.body,
  );
}

/** While the mouse still draws the selection, nothing may get into its way. */
function useIsSelecting(editor: Editor): boolean {
  const [isSelecting, setIsSelecting] = useState(false);
  // The press counts only inside the text, but its end is heard on the window, because the pointer
  // may be let go outside the editor. A cancelled pointer sends no pointerup, so without that
  // listener the bubble would stay away.
  useLayoutEffect(() => {
    const { dom } = editor.view;
    const begin = () => setIsSelecting(true);
    const end = () => setIsSelecting(false);
    dom.addEventListener("pointerdown", begin);
    window.addEventListener("pointerup", end);
    window.addEventListener("pointercancel", end);
    return () => {
      dom.removeEventListener("pointerdown", begin);
      window.removeEventListener("pointerup", end);
      window.removeEventListener("pointercancel", end);
    };
  }, [editor]);
  return isSelecting;
}
