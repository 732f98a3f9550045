// @vitest-environment jsdom
import { createDocument, getSchema } from "@tiptap/core";
import { history, undo } from "@tiptap/pm/history";
import { EditorState, TextSelection } from "@tiptap/pm/state";
import fc from "fast-check";
import { expect, it } from "vitest";
import { editorHtml } from "../markdown/editor-markdown";
import { becomeDocument } from "./become-document";
import { documentToMarkdown } from "./document-markdown";
import { textKit } from "./editor-kit";
import { KEEP_WHITE_SPACE } from "./read-markdown";

/**
 * Both sides of a comparison are read with this one schema, since nodes of different schemas
 * cannot stand in one document.
 */
const schema = getSchema(textKit);
const read = (text: string) => createDocument(editorHtml(text), schema, KEEP_WHITE_SPACE);

it("makes any text of any other", () => {
  // The blocks resemble each other on purpose: shared letters, a mark on the same words, and two
  // kinds of list, whose items cannot be exchanged in place.
  const block = fc.constantFrom(
    "灯。",
    "灯灭了。",
    "**灯**灭了。",
    "# 灯",
    "- 灯\n- 油",
    "1. 灯\n2. 油",
    "> 灯\n>\n> 油",
    "---",
  );
  const text = fc.array(block, { maxLength: 6 }).map((blocks) => blocks.join("\n\n"));
  fc.assert(
    fc.property(text, text, (former, next) => {
      const state = EditorState.create({ doc: read(former) });
      expect(becomeDocument(state, read(next)).doc.toJSON()).toEqual(read(next).toJSON());
    }),
  );
});

it("leaves the caret in its sentence, and undo to the author's own words", () => {
  const doc = read("一。\n\n二。\n\n三。\n\n四。");
  let state = EditorState.create({ doc, plugins: [history()] });
  // A block's position lies before its opening, hence the 1: 二。 begins at 4 behind 一。, and its
  // text ends at 4 + 1 + 2 = 7.
  const endOf = (text: string) => {
    let end = 0;
    state.doc.descendants((node, position) => {
      if (node.isTextblock && node.textContent === text) end = position + 1 + node.content.size;
    });
    return end;
  };
  state = state.apply(state.tr.insertText("又二。", endOf("二。")));
  // The insertion does not bring the caret along, so it is set behind the new words.
  state = state.apply(state.tr.setSelection(TextSelection.create(state.doc, endOf("二。又二。"))));
  const others = read("别人的一。\n\n二。又二。别人的。\n\n三。\n\n别人的四。\n\n五。");
  // Outside the history, so that the one undo below takes back 又二。 and not what the others wrote.
  state = state.apply(becomeDocument(state, others).setMeta("addToHistory", false));
  // 别人的。 arrives exactly at the caret and has to end up behind it.
  expect(state.selection.$head.parent.textContent.slice(0, state.selection.$head.parentOffset)).toBe("二。又二。");
  undo(state, (transaction) => {
    state = state.apply(transaction);
  });
  expect(documentToMarkdown(state.doc)).toBe("别人的一。\n\n二。别人的。\n\n三。\n\n别人的四。\n\n五。");
});
