// @vitest-environment jsdom
import { expect, test } from "vitest";
import { editorHtml } from "./editor-markdown";
import { renderMarkdown } from "./render-markdown";
import { isMarkdownRoundTripLossy } from "./round-trip-check";

// The fragments are joined by blank lines, so that the Markdown reader meets them as separate
// blocks: a script, a style sheet, a form, two spellings of a script link, and styles on or inside
// other elements.
test("nothing in a reply can act, or change how the window looks", () => {
  const page = document.createElement("div");
  page.innerHTML = renderMarkdown(
    [
      '前<script>alert(1)</script><b onclick="x()" style="position:fixed;inset:0">粗</b>',
      "<style>body{display:none}</style>",
      '<form action="https://a.cn"><input name="key"><button>登录</button></form>',
      "[点](javascript:alert(1)) <a href='javascript:alert(1)'>点</a>",
      '<svg><style>*{display:none}</style></svg><div style="color:red">红</div>',
    ].join("\n\n"),
  );
  const elements = [...page.querySelectorAll("*")];
  const kept = ["p", "b", "a", "div"];
  // Filtering out the permitted names, instead of counting elements, makes a failure list exactly
  // what slipped through.
  expect(elements.map(({ localName }) => localName).filter((name) => !kept.includes(name))).toEqual([]);
  // No attribute at all may be left, so even an `a` that survives has no `href` to follow.
  expect(elements.flatMap((element) => element.getAttributeNames())).toEqual([]);
  expect(page.textContent).toContain("粗");
  // Would fail if a style element were dropped but its content kept as readable text.
  expect(page.textContent).not.toContain("display");
});

test("nothing in a reply is loaded from elsewhere; the author may follow a picture's address", () => {
  const page = document.createElement("div");
  page.innerHTML = renderMarkdown(
    [
      "![灯塔](https://a.cn/1?text=她走了) ![点](data:image/gif;base64,R0lGODlhAQABAAAAACw=)",
      '<img src="//a.cn/2"><img srcset="https://a.cn/3 1x"><picture><source srcset="https://a.cn/4"></picture>',
      '<table background="https://a.cn/5"><tr><td background="https://a.cn/6">格</td></tr></table>',
      '<video src="https://a.cn/7" poster="https://a.cn/8"></video> <audio src="https://a.cn/9"></audio>',
    ].join("\n\n"),
  );
  // The `href` property gives Han characters percent-encoded, so it is decoded to compare with the
  // address as it was written.
  const links = [...page.querySelectorAll("a")].map(({ textContent, href }) => [textContent, decodeURI(href)]);
  expect(links).toContainEqual(["灯塔", "https://a.cn/1?text=她走了"]);
  // Links may name the other server, since they load nothing until they are followed. With them
  // gone, an "a.cn" that remains would stand in markup that might load by itself.
  for (const link of page.querySelectorAll("a")) link.remove();
  expect(page.innerHTML).not.toContain("a.cn");
  // A `data:` picture carries its own content and stays an image. It is the first one left,
  // because the picture before it became a link.
  expect(page.querySelector("img")?.src).toMatch(/^data:/);
});

// By plain CommonMark the second `**` could not close: it stands behind punctuation and directly
// before a letter. Han text has no space there, so the reader must be more lenient.
test("replies keep words in angle brackets, tables, boxes and emphasis beside Han characters", () => {
  const html = renderMarkdown("**重点：**后面 <林晚> 与 <name>\n\n|甲|\n|-|\n|乙|\n\n- [x] 完\n\n~~删~~");
  for (const part of [
    "<strong>重点：</strong>后面 &lt;林晚&gt; 与 &lt;name&gt;",
    "<td>乙</td>",
    'data-checked="true"',
    "<s>删</s>",
  ]) {
    expect(html).toContain(part);
  }
  expect(renderMarkdown("")).toBe("");
});

// Code is taken out before pictures are looked for, so the fenced and the quoted `![图](a.png)`
// count as text. The last case has a ruling with a pipe inside its frontmatter, which is stripped
// before tables are counted.
test.each([
  ["", false],
  ["# 章\n\n- **甲** [乙](u)\n\n> `<div>` 引\n\n他说<好>。", false],
  ["![图](a.png)", true],
  ["```\n![图](a.png)\n```\n`![图](a.png)`", false],
  ["甲<span>乙</span>", true],
  ["<details>\n乙\n</details>", true],
  ["|甲|乙|\n|-|-|\n|1|2|", true],
  ["---\ntable: |-\n  a | b\n  --- | ---\n---\n\n正文", false],
])("what the rich-text editor would lose of %j: %s", (markdown, lossy) => {
  expect(isMarkdownRoundTripLossy(markdown)).toBe(lossy);
});

// CommonMark would make links of all four. Here only web and `mailto:` addresses become links, and
// the rest keeps its brackets as visible text.
test("addresses of other kinds in angle brackets are text", () => {
  expect(editorHtml("<https://a.cn> <mailto:a@b.cn> <note:他> <a@b.cn>")).toBe(
    '<p><a href="https://a.cn">https://a.cn</a> <a href="mailto:a@b.cn">mailto:a@b.cn</a> &lt;note:他&gt; &lt;a@b.cn&gt;</p>',
  );
});
