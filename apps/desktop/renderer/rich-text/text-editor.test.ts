// @vitest-environment jsdom
import { Editor } from "@tiptap/core";
import { afterAll, expect, it, test } from "vitest";
import { copiedText } from "./clipboard";
import { documentToMarkdown } from "./document-markdown";
import { textKit } from "./editor-kit";
import { keptLineEnds } from "./kept-line-ends";
import styles from "./rich-text-editor.module.css";
import { createTextEditor } from "./text-editor";

/**
 * Shared by the tests that need no more than these extensions; each of them sets or clears the
 * content first, so none depends on what another left. What `createTextEditor` wires in, such as
 * `rowsToParagraphs` and the sentence steps, is tested with an editor made by it.
 */
const editor = new Editor({
  element: document.body.appendChild(document.createElement("div")),
  extensions: [...textKit, keptLineEnds],
});
afterAll(() => editor.destroy());

// Two breaks in a row part paragraphs, also with a line end or a hard space between them. A single
// break stays inside its paragraph, which Markdown writes as two blanks and a line end.
test.each([
  [
    "　　他走了。<br><br>　　她没有回头。<br />\n<br />\n　　门开着。",
    "　　他走了。\n\n　　她没有回头。\n\n　　门开着。",
  ],
  ["<div><p>甲<br>乙<br>&nbsp;<br>丙</p></div>", "甲  \n乙\n\n丙"],
  ["<div>甲<b>乙</b><br><br>丙</div><p>丁</p>", "甲**乙**\n\n丙\n\n丁"],
])("text from elsewhere keeps its paragraphs: %j", (html, markdown) => {
  editor.commands.clearContent();
  editor.view.pasteHTML(html, new Event("paste") as ClipboardEvent);
  expect(documentToMarkdown(editor.state.doc)).toBe(markdown);
});

// A heading loses its sign, and typed stars come out without a backslash, as this is plain text
// and no Markdown. A list with a single item gives its words without the number.
test.each([
  ["<p>他走了。<br>门开着。</p><hr><p>三年后。</p>", "他走了。\n门开着。\n\n---\n\n三年后。"],
  [
    "<h1>灯</h1><ol><li><p>不得点灯</p></li><li><p>不得回头</p></li></ol><p></p><p>她*走*了</p>",
    "灯\n\n1. 不得点灯\n2. 不得回头\n\n她*走*了",
  ],
  ["<p>一行 </p>", "一行 "],
  ["<ol><li><p>不得点灯</p></li></ol>", "不得点灯"],
])("copied text keeps scene breaks and numbers where no formatting is taken: %j", (html, text) => {
  // Without this option the parser could drop the blank at the end of "一行 ", which the third case
  // expects back.
  editor.commands.setContent(html, { parseOptions: { preserveWhitespace: "full" } });
  const { doc } = editor.state;
  // An empty block at the end takes two positions, its opening and its closing. Leaving them out
  // keeps an empty last paragraph from adding line ends to the copied text.
  const end = doc.lastChild?.childCount === 0 ? doc.content.size - 2 : doc.content.size;
  expect(copiedText(doc.slice(0, end))).toBe(text);
});

it("takes tildes for a scene break, and backticks for code", () => {
  // Offers a blank to the handlers of typed text, without a browser that types. `someProp` gives
  // undefined when no handler takes it, hence the false.
  const typeLine = (text: string) => {
    editor.commands.setContent(`<p>${text}</p>`);
    const { from, to } = editor.state.selection;
    const isTaken = editor.view.someProp("handleTextInput", (handle) =>
      handle(editor.view, from, to, " ", () => editor.state.tr),
    );
    return [isTaken ?? false, editor.state.doc.firstChild?.type.name];
  };
  expect([typeLine("~~~"), typeLine("```")]).toEqual([
    [false, "paragraph"],
    [true, "codeBlock"],
  ]);
});

// The first star is gone from the text, as it has become the list: "* * *" leaves an item that
// reads "* *". In the last case the list holds another item, so its text differs from that of the
// line and the list stays.
it.each([
  ["", "* *", ["horizontalRule", "paragraph"]],
  ["", "* * * *", ["horizontalRule", "paragraph"]],
  ["<li><p>灯</p></li>", "* *", ["bulletList", "paragraph"]],
])("takes a line of stars for a scene break, though a list has begun: %j %j", (before, stars, blocks) => {
  editor.commands.setContent(`<ul>${before}<li><p>${stars}</p></li></ul>`);
  // Three closings, of paragraph, item and list, lie between the end of the last line and the end
  // of the list. For "* *" alone the list's size is 9 and the caret goes to 6.
  editor.commands.setTextSelection(editor.state.doc.child(0).nodeSize - 3);
  const enter = new KeyboardEvent("keydown", { key: "Enter" });
  editor.view.someProp("handleKeyDown", (handle) => handle(editor.view, enter));
  expect(editor.state.doc.children.map(({ type }) => type.name)).toEqual(blocks);
});

// Stars with a blank on their inner side make no emphasis, so they come back as escaped text.
// Signs that touch their words become marks and are written as they were.
it.each([
  ["5 * 3 * 2，他说 ** 不 ** 行 ~~ 吧 ~~", "5 \\* 3 \\* 2，他说 \\*\\* 不 \\*\\* 行 ~~ 吧 ~~"],
  ["他 *没有* 走， **灯** ~~灭了~~", "他 *没有* 走， **灯** ~~灭了~~"],
])("marks what stands right between its signs, and leaves sums alone: %j", (text, markdown) => {
  editor.commands.clearContent();
  editor.view.pasteText(text, new Event("paste") as ClipboardEvent);
  expect(documentToMarkdown(editor.state.doc)).toBe(markdown);
});

it("knows which paragraphs bring their own indent while they are written", () => {
  editor.commands.setContent("<p>　　灯亮了。</p><p>门开着。</p>");
  const indented = () => [...editor.view.dom.children].map(({ className }) => className);
  expect(indented()).toEqual([styles.ownIndent, ""]);
  // The first paragraph has six characters and a size of 8, so the text of the second begins at 9.
  // Inserting there first leaves 1 to 3 true for the two blanks that are deleted. One wide blank
  // is enough for the class.
  editor.view.dispatch(editor.state.tr.insertText("　", 9).delete(1, 3));
  expect(indented()).toEqual(["", styles.ownIndent]);
});

test("a pasted table becomes a paragraph a row", () => {
  const host = { current: { format: "markdown", placeholder: "", spellCheck: false } as const };
  const text = createTextEditor(host);
  text.show(document.createElement("div"), host);
  const { view } = text.editor;
  const long = "雾".repeat(400);
  const rows = `<tr><td>人物</td><td>年龄</td></tr><tr><td><p>宋<b>闻</b></p></td><td><p>二十</p><p>上下</p></td></tr>`;
  // A table with a single cell keeps that cell's paragraphs apart, and so does the row with a cell
  // of 400 characters below. In the rows above, cells are joined by " | " and the paragraphs
  // within a cell by a blank.
  const letter = "<table><tr><td><p>林晚：</p><p>灯灭了。</p></td></tr></table>";
  const page = `<table><tr><td>目录</td><td>${long}</td></tr></table>`;
  const html = `<p>前</p><table><tbody>${rows}</tbody></table>${letter}${page}后`;
  view.pasteHTML(html, new Event("paste") as ClipboardEvent);
  expect(documentToMarkdown(view.state.doc)).toBe(
    ["前", "人物 | 年龄", "宋**闻** | 二十 上下", "林晚：", "灯灭了。", "目录", long, "后"].join("\n\n"),
  );
  text.destroy();
});

test("undo takes back a sentence at a time from whoever writes without a pause", () => {
  const host = { current: { format: "markdown", placeholder: "", spellCheck: false } as const };
  const text = createTextEditor(host);
  text.show(document.createElement("div"), host);
  const { editor } = text;
  const { view } = editor;
  for (const key of "“走。”她说。Mr. Li left.") {
    // The key has to be heard before its text is inserted, because the handler closes the step by
    // looking at what stands before the caret.
    view.someProp("handleKeyDown", (handle) => handle(view, new KeyboardEvent("keydown", { key })));
    view.dispatch(view.state.tr.insertText(key));
  }
  // At the "L" the text before ends in "Mr. ", which counts as the end of a sentence, so "Li
  // left." is a step of its own. The closing quote after "。" still belongs to the step before it.
  const left = ["“走。”她说。Mr. ", "“走。”她说。", "“走。”", ""];
  // Each pass takes one step back and reads the text that remains; an undo that finds nothing
  // would give false here.
  expect(left.map(() => editor.commands.undo() && editor.getText())).toEqual(left);
  text.destroy();
});

test("undo takes back what was pasted, and leaves what was typed just before", () => {
  const host = { current: { format: "markdown", placeholder: "", spellCheck: false } as const };
  const text = createTextEditor(host);
  text.show(document.createElement("div"), host);
  const { editor } = text;
  const { view } = editor;
  // Typed and pasted text touch and follow at once, so the history would join them into one step
  // if the paste did not close it first.
  view.dispatch(view.state.tr.insertText("灯"));
  view.pasteText("灭了", new Event("paste") as ClipboardEvent);
  expect(editor.getText()).toBe("灯灭了");
  editor.commands.undo();
  expect(editor.getText()).toBe("灯");
  text.destroy();
});
