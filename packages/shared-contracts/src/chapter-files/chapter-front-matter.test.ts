/*
 * Pins down where a chapter file's front matter ends and its prose begins, since a line of three
 * hyphens may also be a scene break. The same recognition decides what is kept when prose is
 * replaced and what readers get to see.
 */
import { expect, test } from "vitest";
import { leadingFrontmatterBlock, preserveChapterFrontmatter, stripChapterFrontmatter } from "./chapter-front-matter";

// A block needs a key in its first line that is neither blank nor a comment, and only keys,
// indented lines or list items after it. One line of prose between the fences makes the whole a
// scene, and "----" closes nothing.
test.each([
  ["---\norder: 2\n---\n\n雨夜。", "---\norder: 2\n---\n"],
  ["\uFEFF--- \r\norder: 2\r\n---\r\n雨夜。", "\uFEFF--- \r\norder: 2\r\n---\r\n"],
  ["---\norder: 2\n---", "---\norder: 2\n---"],
  [
    "---\n\n标题: 雨夜\ntags:\n- 悬疑\nnote: >\n  停在 10:30\n---\n雨夜。",
    "---\n\n标题: 雨夜\ntags:\n- 悬疑\nnote: >\n  停在 10:30\n---\n",
  ],
  ["---\n# 待查\norder: 2\n# 序\n---\n雨夜。", "---\n# 待查\norder: 2\n# 序\n---\n"],
  ["---\n# 雨夜\n\n---\n天亮了。", undefined],
  ["---\n---\n雨夜。\n---\n", undefined],
  ["---\n\n---\n雨夜。\n---\n", undefined],
  ["---\n雨夜。\n---\n天亮了。", undefined],
  ["---\n　　雨夜。\n\n　　他说: 走。\n---\n天亮了。", undefined],
  ["---\norder: 2\n他走了。\n---\n天亮了。", undefined],
  ["---\norder: 2\n----\n雨夜。", undefined],
  ["雨夜。\n---\norder: 2\n---\n", undefined],
])("the front matter of %j is %j", (text, block) => {
  expect(leadingFrontmatterBlock(text)).toBe(block);
});

test("new prose keeps what the author noted above the old", () => {
  // The block ends without a line break, so one is put in before new prose, but not before an
  // empty text.
  const existing = "---\norder: 2\n---";
  expect(preserveChapterFrontmatter(existing, "雨夜。")).toBe("---\norder: 2\n---\n雨夜。");
  expect(preserveChapterFrontmatter(existing, "")).toBe(existing);
  expect(preserveChapterFrontmatter(existing, "---\norder: 3\n---\n雨夜。")).toBe("---\norder: 3\n---\n雨夜。");
  expect(preserveChapterFrontmatter("旧文。", "雨夜。")).toBe("雨夜。");
  expect(preserveChapterFrontmatter(undefined, "雨夜。")).toBe("雨夜。");
});

test("readers of the prose see neither front matter nor byte order mark", () => {
  expect(stripChapterFrontmatter("\uFEFF---\norder: 2\n---\n雨夜。")).toBe("雨夜。");
  expect(stripChapterFrontmatter("\uFEFF雨夜。")).toBe("雨夜。");
});
