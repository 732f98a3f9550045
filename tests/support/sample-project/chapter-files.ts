import type { PlannedChapter } from "./story-plan";

export type FileForm = "utf-8" | "utf-8 with mark" | "utf-16le with mark" | "gbk" | "utf-8 with crlf";

/**
 * Chapters that came from another editor, by their number within each hundred. The first dozen of any project is plain,
 * so that small projects hold no surprise.
 */
const oddForms: Readonly<Record<number, FileForm>> = {
  17: "gbk",
  38: "utf-16le with mark",
  59: "utf-8 with mark",
  76: "utf-8 with crlf",
  91: "gbk",
};

const oddHeadings: Readonly<Record<number, (number: number, name: string) => string>> = {
  14: (number, name) => `# 第${number}章 ${name}`,
  25: (number, name) => `第${inHanzi(number)}章：${name}`,
  33: (number, name) => `## 第${fullWidth(number)}章　${name}`,
  47: (number, name) => `【第${inHanzi(number)}章】${name}`,
  58: (number) => `# 第${inHanzi(number)}章`,
  66: (number, name) => `Chapter ${number} ${name}`,
  84: (number, name) => `# 番外${inHanzi(Math.ceil(number / 100))} ${name}`,
};

/** The name of a chapter's file without its ending, which is the chapter's id as well. */
export function chapterId({ index, title }: PlannedChapter): string {
  return `第${String(index + 1).padStart(2, "0")}章-${title}`;
}

export function chapterTitle({ index, title }: PlannedChapter): string {
  return `第${inHanzi(index + 1)}章 ${title}`;
}

export function chapterHeading(chapter: PlannedChapter): string {
  const number = chapter.index + 1;
  return oddHeadings[number % 100]?.(number, chapter.title) ?? `# ${chapterTitle(chapter)}`;
}

export function formOfChapterFile({ index }: PlannedChapter): FileForm {
  return oddForms[(index + 1) % 100] ?? "utf-8";
}

export function encodeFile(text: string, form: FileForm): Buffer {
  switch (form) {
    case "utf-8":
      return Buffer.from(text);
    case "utf-8 with mark":
      return Buffer.from(`\ufeff${text}`);
    case "utf-16le with mark":
      return Buffer.from(`\ufeff${text}`, "utf16le");
    case "utf-8 with crlf":
      return Buffer.from(text.replaceAll("\n", "\r\n"));
    case "gbk":
      return encodeGbk(text);
  }
}

/** Numbers below ten thousand as they are read: 12 is 十二, 305 is 三百零五. */
export function inHanzi(number: number): string {
  const digits = "零一二三四五六七八九";
  const units = ["", "十", "百", "千"];
  const places = [...String(number)].map(Number);
  const words = places.map((digit, at) => (digit ? digits[digit]! + units[places.length - 1 - at] : "零")).join("");
  return words
    .replace(/零+/g, "零")
    .replace(/(.)零$/, "$1")
    .replace(/^一十/, "十");
}

function fullWidth(number: number): string {
  return String(number).replace(/\d/g, (digit) => String.fromCharCode(digit.charCodeAt(0) + 0xfee0));
}

/** The platform only decodes GBK; its decoder, asked once for every pair of bytes, gives the way back. */
let gbkBytes: Map<string, number> | undefined;

function encodeGbk(text: string): Buffer {
  gbkBytes ??= readGbkTable();
  const bytes: number[] = [];
  for (const character of text) {
    const code = gbkBytes.get(character);
    if (code !== undefined) bytes.push(code >> 8, code & 0xff);
    else if (character < "\x80") bytes.push(character.charCodeAt(0));
    else throw new Error(`GBK has no ${character}`);
  }
  return Buffer.from(bytes);
}

function readGbkTable(): Map<string, number> {
  const decoder = new TextDecoder("gbk");
  const table = new Map<string, number>();
  for (let lead = 0x81; lead <= 0xfe; lead++) {
    for (let trail = 0x40; trail <= 0xfe; trail++) {
      const character = decoder.decode(Uint8Array.of(lead, trail));
      if (character.length === 1 && character !== "\ufffd") table.set(character, (lead << 8) | trail);
    }
  }
  return table;
}
