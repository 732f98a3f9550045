import { stripAtx } from "./text-lines";

export interface HeadingPattern {
  id: string;
  /** The Chinese label under which a material records that the pattern matched. */
  format: string;
  /** Covers a whole trimmed line. The first group is the heading's text after its numbering. */
  shape: RegExp;
}

export interface HeadingMatch {
  format: string;
  title: string | null;
}

export const HANZI_NUMERAL_CLASS = "一二三四五六七八九十百千万亿零〇两壹贰叁肆伍陆柒捌玖拾佰仟萬";
const ARABIC = "0123456789";
const FULLWIDTH = "０１２３４５６７８９";
const DIGITS = ARABIC + FULLWIDTH;
const ANY_NUMERAL = HANZI_NUMERAL_CLASS + DIGITS;
const SMALL_HANZI = "一二三四五六七八九十";

/** "第一章 风起" and "第一章：风起" are headings; "第一章风起" may as well be the beginning of a sentence. */
export const TITLED_TAIL = "(?:[ \\t\\u3000：:、，,·・.．（]\\s*(\\S.*))?";
/** After a closing bracket or a full stop the title may follow at once. */
export const DIRECT_TAIL = "\\s*(\\S.*)?";

export const UNIT_CHARS = ["卷", "部", "章", "回", "节", "集", "话", "幕", "场", "篇", "辑", "册"];

/** A heading keeps to one system: "第1２章" is a slip of the keyboard, not a chapter. */
export const NUMERAL_SYSTEMS = [
  { key: "hanzi", label: "汉字数字", digits: HANZI_NUMERAL_CLASS },
  { key: "arabic", label: "阿拉伯数字", digits: ARABIC },
  { key: "fullwidth", label: "全角数字", digits: FULLWIDTH },
];

/** `starts` are the characters a line of the shape can begin with; they rule out most lines before any expression runs. */
interface PatternRow {
  id: string;
  format: string;
  starts: string;
  shape: string;
}

export const UNIT_PATTERNS: PatternRow[] = UNIT_CHARS.flatMap((unit) =>
  NUMERAL_SYSTEMS.map(({ key, label, digits }) => ({
    id: `di-${unit}-${key}`,
    format: `第X${unit}·${label}`,
    starts: "第",
    shape: `第[${digits}]+${unit}${TITLED_TAIL}`,
  })),
);

function row(id: string, format: string, starts: string, shape: string): PatternRow {
  return { id, format, starts, shape };
}

function word(id: string, text: string): PatternRow {
  return row(id, text, text.charAt(0), text + TITLED_TAIL);
}

/** The first match decides, so dates stand before numbered lines: "1998.12.1" is a day, not item 1998. */
const ROWS: PatternRow[] = [
  ...UNIT_PATTERNS,
  row("unit-first", "卷一·量词前置", "卷部册集辑", `[卷部册集辑][${ANY_NUMERAL}]+${TITLED_TAIL}`),
  row("bracket-cn", "【第X章】", "【", `【第[${ANY_NUMERAL}]+[卷部章回节]】${DIRECT_TAIL}`),
  row("bracket-ascii", "[第X章]", "[", `\\[第[${ANY_NUMERAL}]+[卷部章回节]\\]${DIRECT_TAIL}`),
  word("xuzhang", "序章"),
  word("xuyan", "序言"),
  word("qianyan", "前言"),
  word("xiemu", "楔子"),
  word("yinzi", "引子"),
  word("yinyan", "引言"),
  word("xumu", "序幕"),
  word("kaipian", "开篇"),
  word("weisheng", "尾声"),
  word("houji", "后记"),
  word("zhongzhang", "终章"),
  word("zuizhongzhang", "最终章"),
  row("fanwai", "番外（含番外N/番外篇）", "番", `番外[${DIGITS}${SMALL_HANZI}百]*[篇章]?${TITLED_TAIL}`),
  row("waizhuan", "外传", "外", `外传[${DIGITS}${SMALL_HANZI}百]*[篇章]?${TITLED_TAIL}`),
  row("fulu", "附录（含附录A/附录三）", "附", `附录[${DIGITS}A-Za-z${SMALL_HANZI}]*${TITLED_TAIL}`),
  row("zhengwen", "正文（正文起卷标记）", "正", `正文${TITLED_TAIL}`),
  row("chapter-en", "Chapter N", "Cc", `(?:Chapter|chapter|CHAPTER)[ \\t]+[${DIGITS}IVXivx]+${TITLED_TAIL}`),
  row("paren-hanzi", "（一）标题", "（(", `[（(][${HANZI_NUMERAL_CLASS}]+[)）]${DIRECT_TAIL}`),
  row("paren-arabic", "（1）标题", "（(", `[（(][${DIGITS}]+[)）]${DIRECT_TAIL}`),
  row("cn-dunhao", "一、标题（汉字数字加顿号）", `${SMALL_HANZI}百`, `[${SMALL_HANZI}百]+、${DIRECT_TAIL}`),
  row("cn-standalone", "汉字数字独立行", `${SMALL_HANZI}百千零〇两`, `[${SMALL_HANZI}百千零〇两]{1,6}`),
  row("num-standalone", "纯数字独立行", DIGITS, `[${DIGITS}]{1,4}`),
  row("shang-zhong-xia", "上/中/下", "上中下", "[上中下]"),
  row("shang-pian", "上篇/中篇/下篇", "上中下", `[上中下][篇部卷册集辑]${TITLED_TAIL}`),
  row("date-cn", "2024年3月5日", DIGITS, `[${DIGITS}]{4}年[${DIGITS}]{1,2}月[${DIGITS}]{1,2}日${TITLED_TAIL}`),
  row("date-iso", "2024-03-05", DIGITS, `[${DIGITS}]{4}[-/／．.][${DIGITS}]{1,2}[-/／．.][${DIGITS}]{1,2}`),
  row(
    "date-diary",
    "3月5日（日记体）",
    DIGITS,
    `[${DIGITS}]{1,2}月[${DIGITS}]{1,2}日(?:[ \\t\\u3000]*(?:星期|周|礼拜)[一二三四五六日天])?${TITLED_TAIL}`,
  ),
  row("num-dot", "1. 标题（数字加点/顿号独立行）", DIGITS, `[${DIGITS}]+[．.、]${DIRECT_TAIL}`),
  row("roman-latin", "罗马数字 I/II/III", "IVXLCDM", "[IVXLCDM]{1,6}"),
  row("roman-unicode", "罗马数字 Ⅰ/Ⅱ/Ⅲ", "ⅠⅡⅢⅣⅤⅥⅦⅧⅨⅩⅪⅫ", "[ⅠⅡⅢⅣⅤⅥⅦⅧⅨⅩⅪⅫ]{1,3}"),
];

const patternsByStart = new Map<string, HeadingPattern[]>();

export const CHAPTER_HEADING_PATTERNS: readonly HeadingPattern[] = ROWS.map(({ id, format, starts, shape }) => {
  const pattern = { id, format, shape: new RegExp(`^${shape}$`) };
  for (const start of starts) patternsByStart.set(start, [...(patternsByStart.get(start) ?? []), pattern]);
  return pattern;
});

/** What kind of chapter heading a trimmed line is, if any. */
export function matchHeadingLine(line: string): HeadingMatch | undefined {
  const heading = stripAtx(line);
  for (const { format, shape } of patternsByStart.get(heading.charAt(0)) ?? []) {
    const match = shape.exec(heading);
    if (match) return { format, title: match[1]?.trim() || null };
  }
  return undefined;
}
