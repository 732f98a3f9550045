/*
 * Holds the text form of attachments and the way back from it to the same format. Attachments are
 * rendered into a message and the result is either compared word for word or parsed again with
 * ownWordsOf or readAttachedMessage. A change to a block's wording therefore has to suit both
 * directions.
 */
import { type MessageAttachment, readAttachedMessage } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { createUserMessage, ownWordsOf, renderAttachmentsIntoContent } from "./user-message";

/**
 * The line breaks around the text show that the block trims it. Without a chapterId the source
 * line falls back to the label.
 */
const selection: MessageAttachment = {
  type: "selection",
  id: "s1",
  label: "雾从江心漫上来",
  text: "\n雾从江心漫上来，灯一盏盏灭了。\n\n",
  sourceType: "chapter",
  anchor: { quote: "雾", prefix: "", suffix: "", rangeHint: { from: 120, to: 136 } },
};

it("puts what is attached ahead of what the author wrote", () => {
  expect(renderAttachmentsIntoContent("写得怎么样？")).toBe("写得怎么样？");
  const chapter: MessageAttachment = { type: "chapter", id: "chapter-3", label: "第三章 渡口" };
  expect(renderAttachmentsIntoContent("写得怎么样？", [selection, chapter])).toBe(
    `[选段引用 · 雾从江心漫上来]
来源: 章节 雾从江心漫上来
位置提示: 字符 120-136
正文:
"""
雾从江心漫上来，灯一盏盏灭了。
"""
(用户正在讨论这段正文。)

[引用章节: 第三章 渡口] (chapterId: chapter-3)
---
写得怎么样？`,
  );
});

it("finds the author's words behind what is attached", () => {
  // The preview holds the same line of dashes that ends the attachments, so cutting at the first
  // one would return part of the preview.
  const file = { type: "file", id: "a.md", label: "考据.docx", preview: "一\n---\n二" } as const;
  expect(ownWordsOf(renderAttachmentsIntoContent("写得怎么样？", [selection, file]))).toBe("写得怎么样？");
  expect(ownWordsOf(renderAttachmentsIntoContent("", [selection]))).toBe("雾从江心漫上来");
  // Brackets and dashes that the author typed are no attachment: the content comes back whole.
  expect(ownWordsOf("[雾] 上\n---\n下")).toBe("[雾] 上\n---\n下");
});

it("the window finds everything that is attached in the stored message, and all of the author's words", () => {
  // Labels and texts with blank lines, brackets and dashes, each of which also occurs in the
  // format itself. A describedAt of 0 is still a time, since the code compares with undefined.
  const attachments: MessageAttachment[] = [
    { ...selection, label: "雾。\n\n灯]", text: "雾。\n---\n灯灭了。" },
    { type: "chapter", id: "chapter-3", label: "第三章 [渡口]" },
    { type: "file", id: "a.md", label: "考据.docx", preview: "一\n---\n二", description: "灯制", describedAt: 0 },
    { type: "file", id: "b.md", label: "b.md" },
    { type: "file", id: "pattern:lotus", label: "总分总莲花式" },
    { type: "image", id: "i", label: "灯.png", path: "images/灯.png", b64hash: "ab12" },
  ];
  const { attached, words } = readAttachedMessage(renderAttachmentsIntoContent("上\n---\n下", attachments));
  expect(words).toBe("上\n---\n下");
  expect(attached.map(({ type, label }) => [type, label])).toEqual(attachments.map(({ type, label }) => [type, label]));
  expect(attached[0]?.text).toBe("雾。\n---\n灯灭了。");
});

it("tells of a file what is known, and whether that is out of date", () => {
  const file = { type: "file", id: "inbox/考据.docx", label: "考据.docx" } as const;
  // With empty content the text ends in the separator; its five characters, two line breaks and
  // three dashes, are cut off.
  const textOf = (attachment: MessageAttachment) => renderAttachmentsIntoContent("", [attachment]).slice(0, -5);
  const reference = "[引用文件: 考据.docx] (path: inbox/考据.docx)";
  const readFirst = "随消息上传的文件，请先阅读后再依据它回应，勿凭文件名猜测内容";

  expect(textOf(file)).toBe(reference);
  // An empty preview counts as present, so its line and the request to read the file both appear.
  expect(textOf({ ...file, preview: "" })).toBe(`${reference}\n预览: \n(${readFirst})`);

  // Months count from 0, so 2 is March. Date and expected text are both local time, which keeps
  // the test independent of the time zone.
  const described = { ...file, description: "渡口的灯制", describedAt: new Date(2025, 2, 3, 9, 5).getTime() };
  const description = "描述(生成于 2025-03-03 09:05): 渡口的灯制";
  // A file changed at the very moment of its description is not out of date.
  expect(textOf({ ...described, fileMtime: described.describedAt })).toBe(
    `${reference}\n${description}\n(${readFirst})`,
  );
  expect(textOf({ ...described, fileMtime: new Date(2025, 10, 12, 23, 40).getTime() })).toBe(
    `${reference}\n${description}\n(文件最后改动 2025-11-12 23:40，晚于描述生成——请以 read_file 实读为准；${readFirst})`,
  );
  expect(textOf({ ...file, id: "pattern:lotus", label: "总分总莲花式" })).toMatch(/^\[结构 pattern: 总分总莲花式\]/);
});

it("points at the pictures, which only the model gateway reads", () => {
  const image = { type: "image", id: "i", label: "灯.png", path: "images/灯.png", b64hash: "ab12" } as const;
  const { content, images } = createUserMessage("像吗？", [image, selection], undefined, "/novel");
  expect(content).toContain("[图片引用 · 灯.png] (path: images/灯.png)");
  // The selection adds no entry here; it appears in the text alone.
  expect(images).toEqual([{ path: "images/灯.png", b64hash: "ab12", name: "灯.png", projectPath: "/novel" }]);
  expect(createUserMessage("完成事实：", [], "bg_completed_event")).toEqual({
    id: expect.any(String),
    role: "user",
    content: "完成事实：",
    createdAt: expect.any(Number),
    kind: "bg_completed_event",
  });
});
