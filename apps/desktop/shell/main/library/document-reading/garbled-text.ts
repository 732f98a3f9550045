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

/** Whole documents that can be mostly letters: PDF, RTF and the older Word files. */
const OTHER_FORMATS = ["%PDF-", "{\\rtf", "\xd0\xcf\x11\xe0"];
const OTHER_CONTENT_SAMPLE_CHARS = 100_000;
/** Prose has none, and anything compressed ten times as many. */
const CONTROL_CHARACTERS_MIN_SHARE = 0.01;

/** Whether a file that is named like a text is a picture, an archive or another document. Its text comes without zeros. */
export function isOtherContent(bytes: Uint8Array, text: string): boolean {
  const beginning = Buffer.from(bytes.subarray(0, 8)).toString("latin1");
  if (OTHER_FORMATS.some((format) => beginning.startsWith(format))) return true;
  const sample = text.slice(0, OTHER_CONTENT_SAMPLE_CHARS);
  // biome-ignore lint/suspicious/noControlCharactersInRegex: it looks for them
  const controls = sample.match(/[\x01-\x08\x0e-\x19\x1b-\x1f]/g)?.length ?? 0;
  return controls > sample.length * CONTROL_CHARACTERS_MIN_SHARE;
}

/** For the author. */
export const GARBLED_NOTE =
  "疑似非 UTF-8 编码（GBK/GB18030 等）——已按 UTF-8 解码，正文可能出现乱码；建议先转存为 UTF-8 后重新解析。";
