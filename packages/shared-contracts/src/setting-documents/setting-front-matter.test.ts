/*
 * Checks that editing front matter rewrites the named keys and leaves the remaining text as
 * written, across quoted keys, both kinds of line break and texts without a closed front matter.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { splitSettingMd, updateFrontmatter } from "./setting-front-matter";

test("only the named keys change, together with everything that belongs to them", () => {
  // Blank lines and unindented comments survive inside a replaced value, and the list item after
  // them still goes. The indented `# 力量` is block text, so it goes with `type`. The third `---`
  // already belongs to the body.
  const written = `---
id: 'power'
tags:
- 设定

# 手写
  - 旧的
type: |
  # 力量
summary: 一句话
---
---
正文`;
  expect(updateFrontmatter(written, { type: "体系\r\n二", tags: ["新"], linked_entities: [] })).toBe(`---
id: 'power'
tags: ['新']

# 手写
type: '体系 二'
summary: 一句话
linked_entities: []
---
---
正文`);
});

test("a key is found in quotation marks, too", () => {
  expect(updateFrontmatter("---\n\"tags\": [旧]\n'type': a\n---\n", { type: "b", tags: ["新"] })).toBe(
    "---\ntags: ['新']\ntype: 'b'\n---\n",
  );
});

test("line breaks stay as the author's editor writes them", () => {
  expect(updateFrontmatter("\uFEFF---\r\ntype: a\r\n---\r\n正文\r\n", { type: "b", tags: ["c"] })).toBe(
    "---\r\ntype: 'b'\r\ntags: ['c']\r\n---\r\n正文\r\n",
  );
});

// An opening fence without a line break, one that is never closed, and fences below prose each
// count as no front matter.
test.each(["正文", "", "---", "---\n没有合上", "正文\n---\n---\n"])("%j gets its first front matter", (text) => {
  expect(updateFrontmatter(text, { tags: ["新"] })).toBe(`---\ntags: ['新']\n---\n${text}`);
  expect(updateFrontmatter(text, {})).toBe(text);
});

test("dividing a document loses nothing", () => {
  const piece = fc.constantFrom("---", "\n", "\r\n", " ", "type: a", "- b", "正文", "-");
  fc.assert(
    fc.property(fc.array(piece), (pieces) => {
      // The fixed opening makes a division likely; texts that never close are passed over.
      const text = `---\n${pieces.join("")}`;
      const parts = splitSettingMd(text);
      if (parts) expect(parts.opening + parts.yaml + parts.closing + parts.body).toBe(text);
    }),
  );
});
