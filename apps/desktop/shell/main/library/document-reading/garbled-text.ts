const REPLACEMENT = "\uFFFD";
/** With a larger share of characters that could not be read, a text is not worth reading. */
const GARBLED_MIN_SHARE = 0.03;

export function isGarbled(text: string): boolean {
  const allowed = text.length * GARBLED_MIN_SHARE;
  let count = 0;
  for (let at = text.indexOf(REPLACEMENT); at !== -1; at = text.indexOf(REPLACEMENT, at + 1)) {
    if (++count > allowed) return true;
  }
  return false;
}

/** For the author. */
export const GARBLED_NOTE =
  "疑似非 UTF-8 编码（GBK/GB18030 等）——已按 UTF-8 解码，正文可能出现乱码；建议先转存为 UTF-8 后重新解析。";
