import { getSchema, type InputRule, markInputRule, markPasteRule } from "@tiptap/core";
import { TaskItem, TaskList } from "@tiptap/extension-list";
import type { MarkType, Node, Schema } from "@tiptap/pm/model";
import StarterKit from "@tiptap/starter-kit";
import { paragraphView } from "./own-indent";
import { readMarkdown } from "./read-markdown";
import { sceneBreak } from "./scene-break";
import { buildTextPositionMap } from "./text-position-map";

/** A line of tildes parts scenes, and would turn what stands behind it into code. */
function onlyForBackticks(this: { parent?: (() => InputRule[]) | null }): InputRule[] {
  return (this.parent?.() ?? []).filter(({ find }) => find instanceof RegExp && find.test("``` "));
}

/** What is typed or pasted between two of them is marked. */
const SIGNS: Readonly<Record<string, readonly string[]>> = {
  bold: ["\\*\\*", "__"],
  italic: ["\\*", "_"],
  strike: ["~~"],
};

/** Signs hold only right beside the text: "2 * 3 * 4" is a sum, and would lose its stars. */
const marked = (sign: string) => `(?:^|\\s)(${sign}(?!\\s)([^${sign.at(-1)}]+)(?<!\\s)${sign})`;

const markRules = (signs: readonly string[]) => ({
  addInputRules(this: { type: MarkType }) {
    return signs.map((sign) => markInputRule({ find: new RegExp(`${marked(sign)}$`), type: this.type }));
  },
  addPasteRules(this: { type: MarkType }) {
    return signs.map((sign) => markPasteRule({ find: new RegExp(marked(sign), "g"), type: this.type }));
  },
});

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
        const signs = SIGNS[each.name];
        if (signs) {
          const withRules = each.extend(markRules(signs));
          return each.name === "strike" ? withRules.extend({ addKeyboardShortcuts: () => ({}) }) : withRules;
        }
        return each.name === "codeBlock" ? each.extend({ addInputRules: onlyForBackticks }) : each;
      });
    },
  }).configure({
    underline: false,
    link: { autolink: false, linkOnPaste: false, openOnClick: false },
    // Sentences, mostly: an afternoon's work.
    undoRedo: { depth: 500 },
  }),
  TaskList,
  TaskItem.configure({ nested: true }),
  sceneBreak,
];

let schema: Schema | undefined;

function documentOf(markdown: string): Node {
  schema ??= getSchema(textKit);
  return readMarkdown(markdown, schema);
}

/** Markdown as it reads in an editor, and as it is searched there. */
export const readingText = (markdown: string): string => buildTextPositionMap(documentOf(markdown)).text;
