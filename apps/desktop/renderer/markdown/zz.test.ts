// @vitest-environment jsdom
import { test } from "vitest";
import { editorHtml, htmlToMarkdown } from "./editor-markdown";

// Prints the Markdown made from each snippet and the HTML read back from it, with line breaks at
// the edges of marks.
test("x", () => {
  for (const h of [
    '<p><s>他\n</s><a href="https://a.cn"><s>https://a.cn</s></a><s>\n他</s></p>',
    "<p>a<strong> b\n</strong>c</p>",
  ]) {
    const m = htmlToMarkdown(h);
    console.log(JSON.stringify(m), JSON.stringify(editorHtml(m)));
  }
});
