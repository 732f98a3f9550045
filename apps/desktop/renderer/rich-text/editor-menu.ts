/*
 * Builds the entries of the editor's context menu from the selection as it is at that moment.
 * Formatting runs as a command chain on the editor, cut, copy and paste go through the clipboard
 * functions, and the agent's actions hand the chosen passage to the host. Extra entries of the
 * host come last, with no separator put before them.
 */
import type { ChainedCommands, Editor } from "@tiptap/core";
import type { IconName } from "../kit/icon";
import type { useI18n } from "../locales/use-i18n";
import type { ContextMenuItem } from "../shell/context-menu/context-menu";
import { choosePassage } from "./chosen-passage";
import { copyOrCut, paste } from "./clipboard";
import type { RichTextEditorProps, SelectionAction } from "./rich-text-editor-props";

type Translate = ReturnType<typeof useI18n>["t"];

/**
 * Without `onSelectionAction` the agent's group is left out together with its separator.
 */
interface MenuSettings extends Pick<RichTextEditorProps, "onSelectionAction" | "extraContextItems"> {
  t: Translate;
  openFind: () => void;
}

/**
 * The second value is a key for the translation, not the label itself. The menu keeps this order.
 */
const AGENT_ACTIONS: readonly (readonly [SelectionAction, string, IconName])[] = [
  ["review", "editor.aiReview", "rate_review"],
  ["continue", "editor.aiContinue", "arrow_forward"],
  ["polish", "editor.aiPolish", "auto_fix_high"],
  ["attach", "editor.addToAgent", "alternate_email"],
];

/** What a right click in the text offers. */
export function editorMenu(editor: Editor, settings: MenuSettings): ContextMenuItem[] {
  const { t, openFind, onSelectionAction, extraContextItems = [] } = settings;
  const disabled = editor.state.selection.empty;
  const separator: ContextMenuItem = { type: "separator" };
  // The parameter `disabled` hides the constant above: an entry that does not pass it on stays
  // enabled without a selection.
  const item = (label: string, icon: IconName | undefined, onClick: () => void, disabled = false): ContextMenuItem => ({
    type: "item",
    label: t(label),
    icon,
    disabled,
    onClick,
  });
  // The focus comes first in the chain, so that the keyboard is back in the text when the format
  // changes.
  const format = (label: string, icon: IconName, toggle: (chain: ChainedCommands) => ChainedCommands) =>
    item(label, icon, () => toggle(editor.chain().focus()).run());
  // Made without `item`, which translates a label by its key alone and could not fill in the
  // level.
  const heading = (level: 1 | 2 | 3): ContextMenuItem => ({
    type: "item",
    label: t("editor.heading", { level: String(level) }),
    onClick: () => editor.chain().focus().toggleHeading({ level }).run(),
  });

  return [
    item("editor.cut", "content_cut", () => copyOrCut(editor.view, "cut"), disabled),
    item("editor.copy", "content_copy", () => copyOrCut(editor.view, "copy"), disabled),
    item("editor.paste", "content_paste", () => void paste(editor.view)),
    item("editor.selectAll", "select_all", () => editor.chain().focus().selectAll().run()),
    separator,
    format("editor.bold", "format_bold", (chain) => chain.toggleBold()),
    format("editor.italic", "format_italic", (chain) => chain.toggleItalic()),
    format("editor.strikethrough", "strikethrough_s", (chain) => chain.toggleStrike()),
    separator,
    heading(1),
    heading(2),
    heading(3),
    separator,
    format("editor.bulletList", "format_list_bulleted", (chain) => chain.toggleBulletList()),
    format("editor.orderedList", "format_list_numbered", (chain) => chain.toggleOrderedList()),
    format("editor.quote", "format_quote", (chain) => chain.toggleBlockquote()),
    separator,
    item("editor.findReplace", "search", openFind),
    ...(onSelectionAction
      ? [
          separator,
          ...AGENT_ACTIONS.map(([action, label, icon]) =>
            item(
              label,
              icon,
              () => {
                // Read at the click, not when the menu is built. A selection without text, such as
                // a lone scene break, leaves the entry enabled but yields no passage, and nothing
                // is sent.
                const passage = choosePassage(editor.state);
                if (passage) onSelectionAction(action, passage);
              },
              disabled,
            ),
          ),
        ]
      : []),
    ...extraContextItems,
  ];
}
