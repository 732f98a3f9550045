// @vitest-environment jsdom
import { EditorView } from "@codemirror/view";
import { expect, test } from "vitest";
import { createEditHistory } from "./edit-history";

// Nothing is drawn here.
Range.prototype.getClientRects = () => [] as unknown as DOMRectList;

/**
 * The clock moves only in `type`, by the given pause, so the tests decide exactly which keys fall
 * within the 400 ms that join them.
 */
function openText(doc: string) {
  let time = 1_000;
  const history = createEditHistory(() => time);
  const view = new EditorView({ doc, extensions: EditorView.updateListener.of((update) => history.record(update)) });
  const text = () => view.state.doc.toString();
  return {
    type(added: string, pause = 100, userEvent = "input.type") {
      time += pause;
      view.dispatch({ changes: { from: view.state.doc.length, insert: added }, userEvent });
    },
    replace: (to: string) => history.replace(view, { from: 0, to: view.state.doc.length, insert: to }),
    undo() {
      history.undo(view);
      return text();
    },
    redo() {
      history.redo(view);
      return text();
    },
  };
}

test("keys without a longer pause are taken back together, and words of an input method whatever their pace", () => {
  const { type, undo, redo, replace } = openText("甲");
  for (const key of "abc") type(key);
  type("d", 500);
  // The start of a composition is judged by its pause like any key, so 900 ms opens a new step.
  // The "i" after it joins that step despite the same pause.
  type("n", 900, "input.type.compose.start");
  type("i", 900, "input.type.compose");
  replace("乙");
  type("丙");
  // Five steps were made, so the sixth undo finds nothing and the text stays. 丙 is a step of its
  // own although it came 100 ms after the replacement.
  expect([undo(), undo(), undo(), undo(), undo(), undo()]).toEqual(["乙", "甲abcdni", "甲abcd", "甲abc", "甲", "甲"]);
  expect([redo(), redo()]).toEqual(["甲abc", "甲abcd"]);
  // Typing after a redo starts a new step and empties the redo stack, so the next redo changes
  // nothing.
  type("e");
  expect([redo(), undo(), undo()]).toEqual(["甲abcde", "甲abcd", "甲abc"]);
});

test("the newest two hundred steps can be taken back", () => {
  const { type, undo } = openText("");
  // Each pause of 500 ms makes a step. The 201st pushes out the oldest, so the first "a" can no
  // longer be taken back.
  for (let step = 0; step < 201; step++) type("a", 500);
  for (let step = 0; step < 201; step++) undo();
  expect(undo()).toBe("a");
});
