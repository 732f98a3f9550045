import type { MessageAttachment } from "./message-attachments";

/** Something that the author had pinned to a message, as far as the stored message tells of it. */
export interface AttachedThing {
  type: MessageAttachment["type"];
  label: string;
  /** The passage, where it is one. */
  text?: string;
}

/** Stands between what is attached and the author's own words. */
export const ATTACHMENTS_END = "\n---\n";

const BLOCKS: readonly (readonly [type: AttachedThing["type"], block: RegExp])[] = [
  [
    "selection",
    /\[选段引用 · (.*?)\]\n来源: .*?\n位置提示: [^\n]*\n正文:\n"""\n(.*?)\n"""\n\(用户正在讨论这段正文。\)/sy,
  ],
  ["chapter", /\[引用章节: (.*?)\] \(chapterId: .*\)/y],
  ["image", /\[图片引用 · (.*?)\] \(path: .*\)/y],
  ["file", /\[结构 pattern: (.*?)\] \(.*\)/y],
  ["file", /\[引用文件: ([^\n]*?)\] \(path: [^\n]*\)(?:\n(?:描述|预览).*?勿凭文件名猜测内容\))?/sy],
];

/** A stored message tells of what is attached in words ahead of the author's own. */
export function readAttachedMessage(content: string): { attached: AttachedThing[]; words: string } {
  const attached: AttachedThing[] = [];
  let at = 0;
  while (true) {
    const found = blockAt(content, at);
    if (!found) return { attached: [], words: content };
    attached.push(found.thing);
    at = found.end;
    if (content.startsWith(ATTACHMENTS_END, at)) {
      return { attached, words: content.slice(at + ATTACHMENTS_END.length) };
    }
    at += "\n\n".length;
  }
}

function blockAt(content: string, at: number): { thing: AttachedThing; end: number } | undefined {
  for (const [type, block] of BLOCKS) {
    block.lastIndex = at;
    const [whole, label = "", text] = block.exec(content) ?? [];
    if (whole) return { thing: { type, label, ...(text !== undefined && { text }) }, end: at + whole.length };
  }
  return undefined;
}
