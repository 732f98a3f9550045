import type { ContextMenuItem } from "../shell/context-menu/context-menu";
import type { FileReveal } from "../store/file-tabs/file-tab";
import type { TextEditor } from "./text-editor";

/** A place to select and scroll to, as it reads in the editor. `line` counts text blocks, `column` characters of that block. */
export interface RevealRequest extends FileReveal {
  /** Which of the equal passages is meant, from 1, counted from the beginning of the document. */
  occurrence?: number;
}

/** `from` and `to` are positions of the editor's document, which are no offsets of the file's text. */
export interface EditorSelection {
  /** Text blocks are parted by a blank line. */
  text: string;
  from: number;
  to: number;
}

/** The passage that an action is asked for, and where it stands in the whole text as it reads in the editor. */
export interface ChosenPassage extends EditorSelection {
  wholeText: string;
  offset: number;
}

export type SelectionAction = "review" | "continue" | "polish" | "attach";

export interface RichTextEditorProps {
  /** Names the text for those who cannot see it. */
  label?: string;
  /** The document, in the form that `format` names. */
  content?: string;
  /** Also of what `onChange` gets. */
  format?: "html" | "markdown";
  /** Stands in an empty document. */
  placeholder?: string;
  /** Gets the whole document. `unedited` tells how the editor writes `content` while nobody has typed in it. */
  onChange?: (content: string, unedited: () => string) => void;
  /** False gives a view to read. */
  editable?: boolean;
  /** As wide as its place, without a frame. */
  flush?: boolean;
  /** Stand at the end of the context menu. */
  extraContextItems?: readonly ContextMenuItem[];
  /** The floating toolbar over selected text, while the document can be edited. */
  bubbleMenu?: boolean;
  /** No find bar, neither by keys nor on request of the window's menu. */
  disableFind?: boolean;
  /** With it, the context menu offers what the agent can do with the selected text. */
  onSelectionAction?: (action: SelectionAction, passage: ChosenPassage) => void;
  /** Undefined while nothing is selected. */
  onSelectionChange?: (selection: EditorSelection | undefined) => void;
  /** Belongs to a host that keeps the editor while it is out of sight. The first time it is empty. */
  keptEditor?: { current?: TextEditor };
  /** Where the caret stands in a new editor, as positions of its document. */
  selection?: { anchor: number; head: number };
  reveal?: RevealRequest;
  /** After each request, found or not. */
  onRevealHandled?: () => void;
}
