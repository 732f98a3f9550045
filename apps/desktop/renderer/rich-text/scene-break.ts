import { Extension, InputRule } from "@tiptap/core";
import { TextSelection } from "@tiptap/pm/state";

/** "* * *" parts scenes like "***", though its first star has begun a list by the time that the line ends. */
export const sceneBreak = Extension.create({
  name: "sceneBreak",
  // Before the list takes the key for its next item.
  priority: 200,
  addInputRules: () => [
    new InputRule({
      find: /^\*(?: \*)+\n$/,
      handler({ state: { schema, selection, tr } }) {
        const { $from } = selection;
        const list = $from.node(-2);
        if (list?.type.name !== "bulletList" || list.textContent !== $from.parent.textContent) return null;
        const [start, end] = [$from.before(-2), $from.after(-2)];
        const emptyLine = schema.node("paragraph");
        const hasNextLine = tr.doc.nodeAt(end)?.eq(emptyLine);
        tr.replaceWith(start, end, [schema.node("horizontalRule"), ...(hasNextLine ? [] : [emptyLine])]);
        tr.setSelection(TextSelection.create(tr.doc, start + 2));
      },
    }),
  ],
});
