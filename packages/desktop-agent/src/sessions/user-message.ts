/*
 * Builds messages of role "user" from the author's words and attachments, and finds those words
 * again later. Each attachment becomes a text block ahead of the content, closed by
 * ATTACHMENTS_END, while images also leave a pointer in a field of their own. ownWordsOf relies on
 * readAttachedMessage to parse what the block functions write, so the wording of the blocks must
 * change together with that parser.
 */
import { randomUUID } from "node:crypto";
import {
  ATTACHMENTS_END,
  type MessageAttachment,
  type MessageImage,
  readAttachedMessage,
  type SessionMessage,
} from "@tessary/shared-contracts";

type FileAttachment = Extract<MessageAttachment, { type: "file" }>;
type SelectionAttachment = Extract<MessageAttachment, { type: "selection" }>;

/** What the author wrote, or what an event tells the leader: `kind` marks the latter. */
export function createUserMessage(
  content: string,
  attachments: readonly MessageAttachment[] = [],
  kind?: SessionMessage["kind"],
  projectPath?: string,
): SessionMessage {
  // For all but images the pointer is undefined; the empty array in its place makes flatMap drop
  // it.
  const images = attachments.flatMap((attachment) => imagePointer(attachment, projectPath) ?? []);
  return {
    id: randomUUID(),
    role: "user",
    content: renderAttachmentsIntoContent(content, attachments),
    createdAt: Date.now(),
    ...(kind && { kind }),
    ...(images.length > 0 && { images }),
  };
}

/** The model and the stored conversation know attachments only as text ahead of the author's own. */
export function renderAttachmentsIntoContent(content: string, attachments: readonly MessageAttachment[] = []): string {
  // A message that is sent again has them already.
  const blocks = attachments.map(attachmentBlock).filter((block) => !content.includes(block));
  // With no block left to add there is no separator either, so plain content stays exactly as
  // written.
  return blocks.length === 0 ? content : `${blocks.join("\n\n")}${ATTACHMENTS_END}${content}`;
}

/** What the author wrote below the attachments; without words, what the first attachment is called. */
export function ownWordsOf(content: string): string {
  const { attached, words } = readAttachedMessage(content);
  // Uses || because trimmed words may be an empty string, which must also give way to the label.
  // Content without attachments is returned untrimmed.
  return attached[0] ? words.trim() || attached[0].label : content;
}

function imagePointer(attachment: MessageAttachment, projectPath?: string): MessageImage | undefined {
  if (attachment.type !== "image") return undefined;
  const { path, b64hash, label } = attachment;
  return { path, b64hash, name: label, ...(projectPath && { projectPath }) };
}

function attachmentBlock(attachment: MessageAttachment): string {
  const { type, id, label } = attachment;
  if (type === "selection") return selectionBlock(attachment);
  if (type === "chapter") return `[引用章节: ${label}] (chapterId: ${id})`;
  if (type === "image") return `[图片引用 · ${label}] (path: ${attachment.path})`;
  // Only files get this far. One whose id starts with "pattern:" is a structure to follow, not a
  // document to read, so its preview and description are left out.
  if (id.startsWith("pattern:")) {
    return `[结构 pattern: ${label}] (作者选定此结构骨架作起步方向；据此塑造主线，非逐字套用)`;
  }
  return fileBlock(attachment);
}

function selectionBlock({ label, text, sourceType, chapterId, filePath, anchor }: SelectionAttachment): string {
  // The label stands in when the selection carries no chapter id or file path.
  const source = sourceType === "chapter" ? `章节 ${chapterId ?? label}` : `文件 ${filePath ?? label}`;
  return [
    `[选段引用 · ${label}]`,
    `来源: ${source}`,
    `位置提示: 字符 ${anchor.rangeHint.from}-${anchor.rangeHint.to}`,
    "正文:",
    '"""',
    text.trim(),
    '"""',
    "(用户正在讨论这段正文。)",
  ].join("\n");
}

function fileBlock({ id, label, preview, description, describedAt, fileMtime }: FileAttachment): string {
  const lines = [`[引用文件: ${label}] (path: ${id})`];
  // A bare reference carries no request to read the file. The test is for undefined, so an empty
  // preview goes on.
  if (preview === undefined && description === undefined) return lines.join("\n");

  const describedOn = describedAt === undefined ? "" : `(生成于 ${formatAttachmentTimestamp(describedAt)})`;
  if (description !== undefined) lines.push(`描述${describedOn}: ${description}`);
  if (preview !== undefined) lines.push(`预览: ${preview}`);

  // Needs both times, and the file must be strictly newer. Described at 09:05 and changed at 09:05
  // is current; changed a millisecond later, it is outdated.
  const isOutdated = fileMtime !== undefined && describedAt !== undefined && fileMtime > describedAt;
  const change = isOutdated
    ? `文件最后改动 ${formatAttachmentTimestamp(fileMtime)}，晚于描述生成——请以 read_file 实读为准；`
    : "";
  lines.push(`(${change}随消息上传的文件，请先阅读后再依据它回应，勿凭文件名猜测内容)`);
  return lines.join("\n");
}

/** In local time, as in 2025-03-03 09:05. */
export function formatAttachmentTimestamp(epochMs: number): string {
  const time = new Date(epochMs);
  // getMonth counts from 0, hence the added 1. Padding turns 3 March, 9:05 into 03, 03, 09 and 05.
  const [month, day, hour, minute] = [time.getMonth() + 1, time.getDate(), time.getHours(), time.getMinutes()].map(
    (part) => String(part).padStart(2, "0"),
  );
  return `${time.getFullYear()}-${month}-${day} ${hour}:${minute}`;
}
