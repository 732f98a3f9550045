import { getSchema, type InputRule } from "@tiptap/core";
import { TaskItem, TaskList } from "@tiptap/extension-list";
import type { Node, Schema } from "@tiptap/pm/model";
import StarterKit from "@tiptap/starter-kit";
import { paragraphView } from "./own-indent";
import { readMarkdown } from "./read-markdown";
import { buildTextPositionMap } from "./text-position-map";

/** A line of tildes parts scenes, and would turn what stands behind it into code. */
function onlyForBackticks(this: { parent?: (() => InputRule[]) | null }): InputRule[] {
  return (this.parent?.() ?? []).filter(({ find }) => find instanceof RegExp && find.test("``` "));
}

/**
 * What a text can hold. Markdown has no underline, and would lose it; a file name such as "name.com" is no link unless the
 * author makes one of it.
 */
export const textKit = [
  StarterKit.extend({
    // Ctrl+Shift+S saves in the whole window: it must not strike out text instead.
    addExtensions() {
      const kit = this.parent?.() ?? [];
      return kit.map((each) => {
        if (each.name === "paragraph")
          return each.extend({ addNodeView: () => (props: { node: Node }) => paragraphView(props.node) });
        if (each.name === "strike") return each.extend({ addKeyboardShortcuts: () => ({}) });
        return each.name === "codeBlock" ? each.extend({ addInputRules: onlyForBackticks }) : each;
      });
    },
  }).configure({ underline: false, link: { autolink: false, linkOnPaste: false, openOnClick: false } }),
  TaskList,
  TaskItem.configure({ nested: true }),
];

let schema: Schema | undefined;

function documentOf(markdown: string): Node {
  schema ??= getSchema(textKit);
  return readMarkdown(markdown, schema);
}

/** Markdown as it reads in an editor, and as it is searched there. */
export const readingText = (markdown: string): string => buildTextPositionMap(documentOf(markdown)).text;
