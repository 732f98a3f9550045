// @vitest-environment jsdom
import { createDocument, getSchema } from "@tiptap/core";
import fc from "fast-check";
import { expect, it, test } from "vitest";
import { editorHtml } from "../markdown/editor-markdown";
import { documentToMarkdown } from "./document-markdown";
import { textKit } from "./editor-kit";
import { KEEP_WHITE_SPACE, readMarkdown } from "./read-markdown";

/**
 * Holds `readMarkdown` to the result of the longer way through HTML, and checks that plain text is
 * written back unescaped.
 */
const schema = getSchema(textKit);

it("reads plain paragraphs as the reader would, whatever stands around them", () => {
  // Openers such as "```" or "<!-- 灯" may stay unclosed and swallow the plain lines after them,
  // and a definition of "[灯]" changes that text elsewhere.
  const line = fc.constantFrom(
    ...[
      "灯灭了。",
      "“他走了！”",
      "A1",
      "　　灯。",
      "灯，~~灭~~了。",
      "# 灯",
      "- 灯",
      "  灯",
      "1. 灯",
      "> 灯",
      "---",
      "```",
    ],
    ...["~~~js", "<b>灯", "</b>", "<div>", "<!-- 灯", "-->", "[灯]", "[灯]: https://a.b", "| 灯 |", "| - |", "", " "],
  );
  // The blank line is listed three times so that it turns up in three of five draws.
  const end = fc.constantFrom("\n\n", "\n\n", "\n\n", "\n", "\n\n\n");
  fc.assert(
    fc.property(fc.array(fc.tuple(line, end), { maxLength: 9 }), (lines) => {
      const markdown = lines.flat().join("");
      const expected = createDocument(editorHtml(markdown), schema, KEEP_WHITE_SPACE);
      expect(readMarkdown(markdown, schema).toJSON()).toEqual(expected.toJSON());
    }),
  );
});

// Full-width signs resemble a list number or a strike but mean nothing in Markdown.
test.each(["灯灭了。", "“他走了——”", "A1", "１．灯（亮）～～"])("%s is written as it is", (text) => {
  expect(documentToMarkdown(readMarkdown(`# 灯\n\n${text}\n\n*灯*`, schema))).toBe(`# 灯\n\n${text}\n\n*灯*`);
});
