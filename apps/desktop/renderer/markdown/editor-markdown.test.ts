// @vitest-environment jsdom
import { Editor } from "@tiptap/core";
import { TaskItem, TaskList } from "@tiptap/extension-list";
import StarterKit from "@tiptap/starter-kit";
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { documentToMarkdown } from "../rich-text/document-markdown";
import { editorHtml, htmlToMarkdown, markdownToHtml } from "./editor-markdown";

/**
 * All tests share this one editor. Each `setContent` replaces its whole document, so a text needed
 * for comparison has to be read before the next call.
 */
const editor = new Editor({
  element: document.createElement("div"),
  extensions: [
    StarterKit.configure({ underline: false, link: { autolink: false, openOnClick: false } }),
    TaskList,
    TaskItem.configure({ nested: true }),
  ],
});

/** Blanks at the end of a line are not seen. */
const editorText = () =>
  editor
    .getText()
    .replace(/[ \t\r]+$/gm, "")
    .trim();

/** What a file holds after its text went through the rich-text editor. */
function throughEditor(markdown: string): string {
  // `editorHtml` has taken out the line feeds between blocks, so `full` can keep indentation and
  // runs of blanks without making empty lines of the reader's own.
  editor.commands.setContent(editorHtml(markdown), { parseOptions: { preserveWhitespace: "full" } });
  return written();
}

/** Block by block, it has to be the same as the whole. */
function written(): string {
  // The nodes and the HTML take separate routes to Markdown. `throughEditor` and `typed` both pass
  // here, so the tests that use them compare the two routes as well.
  const markdown = documentToMarkdown(editor.state.doc);
  expect(markdown).toBe(htmlToMarkdown(editor.getHTML()));
  return markdown;
}

/** The file after the author typed this text into an empty document, and what it reads as when opened again. */
function typed(text: string): { file: string; reopened: string } {
  // As a text node the text is not parsed: `<b>` or `- ` are plain characters, and a line feed
  // stays inside the one paragraph.
  editor.commands.setContent({ type: "doc", content: [{ type: "paragraph", content: [{ type: "text", text }] }] });
  const file = written();
  editor.commands.setContent(editorHtml(file), { parseOptions: { preserveWhitespace: "full" } });
  return { file, reopened: editor.getText() };
}

describe("a text that went through the editor is unchanged", () => {
  test.each([
    ["paragraphs on lines of their own", "　　他走了。\n　　她没有回头。\n　　门开着。"],
    ["one and several blank lines", "　　他走了。\n\n　　她没有回头。\n\n\n\n　　三年后。"],
    ["blanks at the edges of lines and runs of them", "甲\n\n  他走了。 \n    她  没有回头。\n\tTab。"],
    ["a line of ideographic spaces", "甲\n\n　　\n\n乙"],
    [
      "angle brackets",
      "系统提示：<任务完成>，获得<name>与<Lv.3>。\n<林晚>登场\n<note:他来了> a<b 而 c>d <!-- 待改 --> <u>线</u>",
    ],
    ["square brackets", "他说[咳嗽]，然后[笑]。[1] [甲乙 ] ] ["],
    ["a line in a system's voice", "[系统]: 任务完成\n[系统]：奖励100"],
    ["footnotes", "他走了[^1]。\n\n[^1]: 注释"],
    ["numbers and signs alone on a line", "1.\n\n他走了。\n\n#\n\n2.\n\n+"],
    ["rulings between scenes", "他走了。\n\n---\n\n　　三年后。\n=====\n　　她回来了。\n~~~~~~\n　　完"],
    ["indented text behind signs", "> 　　引文\n\n- 　甲\n\n# 　第一章"],
    ["tildes and ampersands", "好的~~来嘛~ 约3~5天，AT&T &c; 5<6"],
    ["a number in mid-paragraph", "他数着：\n2. 第二\n3) 第三\n#话题#"],
    ["emphasis beside Han characters", "**重点：**后面，*他*说**「好」**了。~~删去~~"],
    [
      "headings, lists, quotes, code and rules",
      "# 第一章\n\n- 甲\n  - 乙\n- 丙\n\n3. 三\n4. 四\n\n> 引\n> 文\n>\n> 二\n\n```js\na  <b> [x](y)\n```\n\n`a<b>` 与 `x  y`\n\n---\n\n完",
    ],
    ["task boxes", "- [ ] 待办\n- [x] 完成\n  - [ ] 子项"],
    ["lists of a kind behind each other", "- 甲\n- 乙\n\n* 丙\n\n\n- 丁\n\n1. 一\n\n1) 一\n2) 二\n\n- 戊"],
    ["emphasis beside Chinese punctuation", "40**“度”**。A**……**B*——*C"],
    ["links", '[甲](https://例.cn/路径)，https://a.cn/b_c，见 [维基](https://a.cn/X_(Y) "标题")'],
    ["hard breaks", "甲  \n乙  \n\\\n丙"],
    ["lines between marks", "**姓名**\n**年龄**\n　　*备注*\n`a`\n`b`\n[甲](u)\n[乙](v)\nhttps://a.cn\nhttps://b.cn"],
    ["lines that continue a list item or a quote", "- 甲\n  二行\n- 乙\n\n> 引\n> 文"],
  ])("%s", (_case, markdown) => {
    // The match is exact, so the cases are spelled as the converter spells them: a second list of
    // a kind takes the other sign, `* 丙` below `- 乙` and `1) 一` below `1. 一`.
    expect(throughEditor(markdown)).toBe(markdown);
  });

  test("but for blanks and line ends around it", () => {
    // Ideographic spaces are not trimmed, so the first line keeps its indentation.
    expect(throughEditor("\n \n　　他走了。\n\n \t\n")).toBe("　　他走了。");
  });

  test("and reads the same, whatever stands in its lines", () => {
    // Splitting at blanks leaves none in the list, so the blank is added apart. Each line begins
    // with 他, so none opens a list, heading or quote, and the signs are tried only within a line.
    const pieces = "他 走了。 \u3000 [ ] ( ) < > x / &lt; & ~~ * ** _ ` # = | ! : 「 」".split(" ");
    const line = fc.array(fc.constantFrom(" ", ...pieces), { maxLength: 8 }).map((found) => `他${found.join("")}`);
    fc.assert(
      fc.property(fc.array(line, { maxLength: 5 }), (lines) => {
        const once = throughEditor(lines.join("\n"));
        // The first pass may spell the Markdown differently, so what is compared is the visible
        // text, read before the second pass replaces it.
        const shown = editorText();
        throughEditor(once);
        expect(editorText()).toBe(shown);
      }),
      { numRuns: 150 },
    );
  });
});

describe("typed text reads the same when the file is opened again", () => {
  test.each([
    "<b>他</b>",
    "<https://a.cn>",
    "&lt;",
    "&amp;",
    "~~划掉~~",
    "1) 甲",
    "1. 甲",
    "- 甲",
    "+ 甲",
    "# 甲",
    "> 甲",
    "~~~",
    "~~~js",
    "===",
    "---",
    "[甲](乙)",
    "![甲](乙)",
    "[甲][乙]",
    "[甲]: https://a.cn",
    "[ ] 甲",
    "*甲*",
    "_甲_",
    "`甲`",
    "\\",
    "a\\*b",
    "<table>",
    "snake_case 甲_乙",
    "甲\n- 乙",
    "甲\n---",
    "甲\n1. 乙",
    "甲\n> 乙",
    "甲 | 乙\n--- | ---",
    "乙\n    甲",
    "甲\n    - 乙",
  ])("%j", (text) => {
    expect(typed(text).reopened).toBe(text);
  });

  test("whatever it is", () => {
    const pieces = "他 。 [ ] ( ) < > b / &lt; & ; ~ ~~ * _ ` - + # 1. 1) = | ! : \\ https://a.cn".split(" ");
    // Some texts cannot come back as typed: blanks around the whole are trimmed from the file, a
    // blank line would part the paragraph, and two blanks before a line end are read as a hard
    // break, which drops them.
    const text = fc
      .array(fc.constantFrom(" ", "\n", ...pieces), { minLength: 1, maxLength: 8 })
      .map((found) => found.join("").trim())
      .filter((found) => found !== "" && !/\n\s*\n| {2}\n/.test(found));
    fc.assert(
      fc.property(text, (written) => {
        expect(typed(written).reopened).toBe(written);
      }),
      { numRuns: 150 },
    );
  });
});

test("emphasis shows no stars, wherever it begins and ends", () => {
  const marks = fc.subarray(["bold", "italic", "strike"]);
  const piece = fc.record({ text: fc.constantFrom("他", "。", "“好”", "a", "3", "他 ", "……", "a!", "\n"), marks });
  // With two marks ending on 他, the outer closing sign stands between another sign and the letter
  // `a`, where Markdown does not let it close anything.
  const breakBehindGivenUpEmphasis = [
    { text: "他", marks: ["italic", "strike"] },
    { text: "a", marks: [] },
    { text: "\n", marks: [] },
  ];
  // Bold runs through both breaks while italic covers only the first, so a mark begins and ends on
  // a piece without characters.
  const breaksInSeveralMarks = [
    { text: "他", marks: ["bold"] },
    { text: "\n", marks: ["bold", "italic"] },
    { text: "\n", marks: ["bold"] },
    { text: "他", marks: ["bold"] },
  ];
  // The two examples run before the random cases. Each is a list of arguments, hence the double
  // brackets.
  fc.assert(
    fc.property(fc.array(piece, { minLength: 1, maxLength: 5 }), (pieces) => {
      const content = pieces.map(({ text, marks }) => ({
        ...(text === "\n" ? { type: "hardBreak" } : { type: "text", text }),
        marks: marks.map((type) => ({ type })),
      }));
      editor.commands.setContent({ type: "doc", content: [{ type: "paragraph", content }] });
      // Marks are not compared, as some may have to be given up. A star that failed to act would
      // show as a character and make the texts differ.
      const shown = editorText();
      throughEditor(written());
      expect(editorText()).toBe(shown);
    }),
    { numRuns: 150, examples: [[breakBehindGivenUpEmphasis], [breaksInSeveralMarks]] },
  );
});

// What may be lost is emphasis or an empty block, not a character. In `<em>Wait!</em>he` a closing
// star between `!` and a letter would close nothing, so the emphasis goes. The empty first item
// goes too, yet 甲 keeps its number 2. `~~~haha` needs a backslash because tildes before a letter
// open a code fence.
test.each([
  ["<p>甲</p><p><br></p>", "甲"],
  ["<p>甲<br><br></p><p>乙</p>", "甲\n\n乙"],
  ["<ul><li><p>甲<br><br></p></li></ul>", "- 甲"],
  ["<p>甲<br><br><br>\n乙</p>", "甲\n\n\n\n乙"],
  ["<ul><li><p>甲</p></li><li><p></p></li></ul><p>乙</p>", "- 甲\n\n乙"],
  ["<ul><li><p> </p><p>甲</p></li></ul>", "- 甲"],
  ["<p><em>Wait!</em>he</p>", "Wait!he"],
  ["<ol><li><p></p></li><li><p>甲</p><ul><li><p></p></li></ul></li></ol>", "2. 甲"],
  ["<p><strong>甲<em>乙</em></strong><em>丙</em></p>", "**甲*乙***丙"],
  ["<p><strong>甲<br></strong></p><p><strong>乙</strong></p>", "**甲**\n\n**乙**"],
  ["<p>甲<strong><br>乙<br></strong>丙</p>", "甲\\\n**乙**  \n丙"],
  ["<h2>番外 #</h2>", "## 番外 \\#"],
  ["<h2><br></h2><p>甲</p>", "甲"],
  ["<h2>Wait<em>!</em></h2>", "## Wait!"],
  ["<blockquote><p>~~~haha</p></blockquote>", "> \\~~~haha"],
  ["<ol><li><p>~~~haha</p></li></ol>", "1. \\~~~haha"],
])("%s keeps its characters, and gets none", (html, file) => {
  const characters = () => editor.getText().replace(/\s/g, "");
  editor.commands.setContent(html, { parseOptions: { preserveWhitespace: "full" } });
  const shown = characters();
  expect(written()).toBe(file);
  throughEditor(file);
  expect(characters()).toBe(shown);
});

test("backslashes stand only where they are needed or always stood", () => {
  const written = [
    "[甲] 与 [乙]",
    "[甲](乙)",
    "a*b",
    "- 甲",
    "甲 - 乙",
    "1999. 甲",
    "_甲_ 甲_乙",
    "<b>甲</b> <甲>",
    "好~~",
  ];
  // `[甲](乙)` would be a link and `<b>` a tag, while `[甲]` alone and `<甲>` are text to the reader
  // and stay bare. The star in `a*b` could open nothing by itself, but is among those that are
  // always escaped.
  expect(written.map((text) => typed(text).file)).toEqual([
    ...[
      "[甲] 与 [乙]",
      "\\[甲\\](乙)",
      "a\\*b",
      "\\- 甲",
      "甲 - 乙",
      "1999\\. 甲",
      "\\_甲\\_ 甲_乙",
      "\\<b>甲\\</b> <甲>",
      "好~~",
    ],
  ]);
});

test("nothing in, nothing out", () => {
  // `<p></p>` is not an empty string, so it takes the full conversion, and its paragraph must
  // leave nothing behind.
  expect([markdownToHtml(""), markdownToHtml(undefined), htmlToMarkdown(""), htmlToMarkdown("<p></p>")]).toEqual([
    "",
    "",
    "",
    "",
  ]);
});
