import { HANZI_NUMERAL_CLASS, parseChapterHeadingNumber } from "./heading-number";
import { stripAtx } from "./text-lines";

/**
 * What a heading begins: "named" is a prologue, an afterword and their like; "small" a section, a date or the item of a list,
 * which are chapters only in books without others; "marked" what Markdown alone shows to be a heading.
 */
export type HeadingLevel = "volume" | "chapter" | "named" | "small" | "marked";

export interface HeadingPattern {
  id: string;
  /** Missing where the unit in the line decides. */
  level?: HeadingLevel;
  /** The Chinese label under which a material records that the pattern matched. */
  format: string;
  /** Covers a whole trimmed line. The first group is the heading's text after its numbering. */
  shape: RegExp;
}

export interface HeadingLine {
  level: HeadingLevel;
  format: string;
  /** The whole heading, without Markdown's marks. */
  text: string;
  /** How many marks of Markdown stand before it. */
  depth: number | null;
  /** "第一卷", of a volume's own heading and of a chapter's that names it. */
  volume: string | null;
  volumeTitle: string | null;
  /** The chapter's, never that of its volume. */
  number: number | null;
  title: string | null;
}

const ARABIC = "0123456789";
const FULLWIDTH = "０１２３４５６７８９";
const DIGITS = ARABIC + FULLWIDTH;
const ANY_NUMERAL = HANZI_NUMERAL_CLASS + DIGITS;
const SMALL_HANZI = "一二三四五六七八九十";

/** "第一章 风起" and "第一章：风起" are headings; "第一章风起" may as well be the beginning of a sentence. */
const TITLED_TAIL = "(?:[ \\t\\u3000：:、，,·・.．（]\\s*(\\S.*))?";
/** After a closing bracket or a full stop the title may follow at once. */
const DIRECT_TAIL = "\\s*(\\S.*)?";

const LEVEL_OF_UNIT = new Map<string, HeadingLevel>([
  ["卷", "volume"],
  ["部", "volume"],
  ["章", "chapter"],
  ["回", "chapter"],
  ["节", "small"],
  ["集", "volume"],
  ["话", "chapter"],
  ["幕", "chapter"],
  ["场", "small"],
  ["篇", "volume"],
  ["辑", "volume"],
  ["册", "volume"],
]);
const UNIT = new RegExp(`[${[...LEVEL_OF_UNIT.keys()].join("")}]`);

/** A heading keeps to one system: "第1２章" is a slip of the keyboard, not a chapter. */
const NUMERAL_SYSTEMS = [
  { key: "hanzi", label: "汉字数字", digits: HANZI_NUMERAL_CLASS },
  { key: "arabic", label: "阿拉伯数字", digits: ARABIC },
  { key: "fullwidth", label: "全角数字", digits: FULLWIDTH },
];

/** `starts` are the characters a line of the shape can begin with; they rule out most lines before any expression runs. */
interface PatternRow extends Omit<HeadingPattern, "shape"> {
  starts: string;
  shape: string;
}

const UNIT_PATTERNS: PatternRow[] = [...LEVEL_OF_UNIT.keys()].flatMap((unit) =>
  NUMERAL_SYSTEMS.map(({ key, label, digits }) => ({
    id: `di-${unit}-${key}`,
    format: `第X${unit}·${label}`,
    starts: "第",
    shape: `第[ \\t\\u3000]*[${digits}]+[ \\t\\u3000]*${unit}${TITLED_TAIL}`,
  })),
);

function row(id: string, format: string, starts: string, shape: string, level?: HeadingLevel): PatternRow {
  return { id, format, starts, shape, level };
}

function word(id: string, text: string): PatternRow {
  return row(id, text, text.charAt(0), text + TITLED_TAIL, "named");
}

const ENGLISH_ONES = "one|two|three|four|five|six|seven|eight|nine";
const ENGLISH_TENS = "twenty|thirty|forty|fifty|sixty|seventy|eighty|ninety";
const ENGLISH_TEENS = "ten|eleven|twelve|thirteen|fourteen|fifteen|sixteen|seventeen|eighteen|nineteen";
const ENGLISH_NUMBER = anyCase(`${ENGLISH_TEENS}|(?:${ENGLISH_TENS})(?:[- ](?:${ENGLISH_ONES}))?|${ENGLISH_ONES}`);

/** Some shapes hold characters that count in one case alone, so no expression can overlook it as a whole. */
function anyCase(words: string): string {
  return words.replace(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`);
}

const ENGLISH_FORMAT = "Chapter N";
/** "Chapter 3 of his book was lost.", but not "Chapter 3: in which he was lost." */
const ENGLISH_SENTENCE = /^\w+[ \t]+[\w-]+[ \t]+(?:\p{Ll}.*[.!?…]["”’]?|.*。)$/u;

const BODY_FORMAT = "正文（正文起卷标记）";
const STAR_FORMAT = "☆、标题";
/** What such a line says may be a whole heading. */
const BEFORE_HEADINGS: readonly string[] = [BODY_FORMAT, STAR_FORMAT];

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
  row("fanwai", "番外（含番外N/番外篇）", "番", `番外[${DIGITS}${SMALL_HANZI}百]*[篇章]?${TITLED_TAIL}`, "named"),
  row("waizhuan", "外传", "外", `外传[${DIGITS}${SMALL_HANZI}百]*[篇章]?${TITLED_TAIL}`, "named"),
  row("fulu", "附录（含附录A/附录三）", "附", `附录[${DIGITS}A-Za-z${SMALL_HANZI}]*${TITLED_TAIL}`, "named"),
  row("zhengwen", BODY_FORMAT, "正", `正文${TITLED_TAIL}`, "volume"),
  row(
    "chapter-en",
    ENGLISH_FORMAT,
    "Cc",
    `(?:Chapter|chapter|CHAPTER)[ \\t]+(?:[${DIGITS}IVXLCivxlc]+|${ENGLISH_NUMBER})(?:[.:]|${TITLED_TAIL})`,
    "chapter",
  ),
  row("prologue-en", "Prologue/Epilogue", "PpEe", `${anyCase("(?:prologue|epilogue)")}${TITLED_TAIL}`, "named"),
  // Without the comma, stars stand between scenes or around a note to the readers.
  row("star", STAR_FORMAT, "☆", "☆、[ \\t\\u3000]*([^\\s☆][^☆]*)", "chapter"),
  row("paren-hanzi", "（一）标题", "（(", `[（(][${HANZI_NUMERAL_CLASS}]+[)）]${DIRECT_TAIL}`, "small"),
  row("paren-arabic", "（1）标题", "（(", `[（(][${DIGITS}]+[)）]${DIRECT_TAIL}`, "small"),
  row("cn-dunhao", "一、标题（汉字数字加顿号）", `${SMALL_HANZI}百`, `[${SMALL_HANZI}百]+、${DIRECT_TAIL}`, "small"),
  row("cn-standalone", "汉字数字独立行", `${SMALL_HANZI}百千零〇两`, `[${SMALL_HANZI}百千零〇两]{1,6}`, "small"),
  row("num-standalone", "纯数字独立行", DIGITS, `[${DIGITS}]{1,4}`, "small"),
  row("shang-zhong-xia", "上/中/下", "上中下", "[上中下]", "small"),
  row("shang-pian", "上篇/中篇/下篇", "上中下", `[上中下][篇部卷册集辑]${TITLED_TAIL}`),
  row("date-cn", "2024年3月5日", DIGITS, `[${DIGITS}]{4}年[${DIGITS}]{1,2}月[${DIGITS}]{1,2}日${TITLED_TAIL}`, "small"),
  row("date-iso", "2024-03-05", DIGITS, `[${DIGITS}]{4}[-/／．.][${DIGITS}]{1,2}[-/／．.][${DIGITS}]{1,2}`, "small"),
  row(
    "date-diary",
    "3月5日（日记体）",
    DIGITS,
    `[${DIGITS}]{1,2}月[${DIGITS}]{1,2}日(?:[ \\t\\u3000]*(?:星期|周|礼拜)[一二三四五六日天])?${TITLED_TAIL}`,
    "small",
  ),
  row(
    "num-space",
    "001 标题",
    DIGITS,
    `[${DIGITS}]{3,4}[ \\t\\u3000]+(?![年月日个])([^\\s${DIGITS}][^。！？，]*)`,
    "small",
  ),
  row("num-dot", "1. 标题（数字加点/顿号独立行）", DIGITS, `[${DIGITS}]+[．.、]${DIRECT_TAIL}`, "small"),
  row("en-standalone", "英文数字独立行", "OTFSENotfsen", `(?:${ENGLISH_NUMBER})`, "small"),
  row("roman-latin", "罗马数字 I/II/III", "IVXLCDM", "[IVXLCDM]{1,6}\\.?", "small"),
  row("roman-unicode", "罗马数字 Ⅰ/Ⅱ/Ⅲ", "ⅠⅡⅢⅣⅤⅥⅦⅧⅨⅩⅪⅫ", "[ⅠⅡⅢⅣⅤⅥⅦⅧⅨⅩⅪⅫ]{1,3}", "small"),
];

const patternsByStart = new Map<string, HeadingPattern[]>();

export const CHAPTER_HEADING_PATTERNS: readonly HeadingPattern[] = ROWS.map(({ starts, shape, ...named }) => {
  const pattern = { ...named, shape: new RegExp(`^${shape}$`) };
  for (const start of starts) patternsByStart.set(start, [...(patternsByStart.get(start) ?? []), pattern]);
  return pattern;
});

/** In some texts a whole chapter stands on the line of its heading, of which then only the numbering is told. */
export const HEADING_MAX_CHARS = 200;
const MARKED_FORMAT = "Markdown 标题";
export const SENTENCE_END = /[。！？!?…”」]$/;
/** The number of a chapter's numbering. Dates have several, and "番外三" is no third chapter. */
const ONLY_NUMBER = new RegExp(
  `^(?:Chapter|chapter|CHAPTER|[【[（(]?第?)[ \\t]*([${DIGITS}]+|[${HANZI_NUMERAL_CLASS}]+)[^${ANY_NUMERAL}]*$`,
);
/** The chapter's own heading in "旧案 第十二章 井底", which follows its volume. */
const CHAPTER_BEHIND_VOLUME = new RegExp(
  `(?<![^ \\t\\u3000：:、，,·・.．)）】\\]])(?:[【[]?第[ \\t\\u3000]*[${ANY_NUMERAL}]+[ \\t\\u3000]*[章回话話幕]|(?:Chapter|chapter|CHAPTER)[ \\t])`,
);

/** What a trimmed line says as a heading, if it is one. */
export function readHeading(line: string): HeadingLine | undefined {
  const unmarked = stripAtx(line);
  const depth = unmarked === line ? null : line.search(/[^#]/);
  const text = withoutAdditions(unmarked);
  const found = matchLine(text);
  if (!found) {
    if (depth === null || text === "") return undefined;
    return { ...WITHOUT_NUMBERING, level: "marked", format: MARKED_FORMAT, text, depth, title: text };
  }
  // "正文 第一卷 旧案" only says that the story begins there.
  const heading = (BEFORE_HEADINGS.includes(found.format) && found.title && matchLine(found.title)) || found;
  const ownText = text.length > HEADING_MAX_CHARS ? heading.numbering.trim() : text;
  return { text: ownText, depth, ...(heading.level === "volume" ? readVolume(heading) : readChapter(heading)) };
}

/** Some websites divide a chapter. */
const PART_OF_CHAPTER = /[ \t\u3000]*[（(]第?\d{1,2}\/\d{1,2}页?[)）]$/;
const ORNAMENTS = "☆★◎◆◇■□●○〓=＝~～";
const RULES = "*＊_—-";
const ORNAMENTED = new RegExp(
  `^(?:[${ORNAMENTS}]+|[${RULES}]{2,})[ \\t\\u3000]*(第.*?)[ \\t\\u3000${ORNAMENTS}${RULES}]*$`,
);

/** Others tell when it appeared, and how long it is. */
const APPEARANCE = /[ \t\u3000]+(?:(?:更新时间|发布时间|本章字数|字数)[：:]|\d{4}-\d{1,2}-\d{1,2} \d{1,2}:).*$/;

/** "=== 第一章 风起 ===", "**第一章 风起**" and "第一章 风起（第2/3页）" all say the same. */
function withoutAdditions(text: string): string {
  if (text.length > HEADING_MAX_CHARS) return text;
  const isOrnamented = (ORNAMENTS + RULES).includes(text.charAt(0));
  const plain = (isOrnamented && ORNAMENTED.exec(text)?.[1]) || text;
  return plain.replace(/[）)]$/.test(plain) ? PART_OF_CHAPTER : APPEARANCE, "");
}

const WITHOUT_GAP_MAX_CHARS = 40;
const NUMBERED = `第[ \\t\\u3000]*[${ANY_NUMERAL}]+[ \\t\\u3000]*`;
const WITHOUT_GAP = new RegExp(
  `^(正文|${NUMBERED}[卷部册集篇辑])?(${NUMBERED}[章回话話幕])[-－–—，,]*(.*[^。，、；：,;:])?$`,
);

/** "第一章风起", or "第一卷第一章 风起". A sentence can begin in the same way: only the whole book tells. */
export function readHeadingWithoutGap(line: string): HeadingLine | undefined {
  const text = stripAtx(line);
  const [, volume = "", chapter, title = ""] =
    text.length > WITHOUT_GAP_MAX_CHARS ? [] : (WITHOUT_GAP.exec(text) ?? []);
  const marks = line.slice(0, line.length - text.length);
  const heading = chapter && readHeading(`${marks}${volume} ${chapter} ${title}`.trim());
  return heading ? { ...heading, text } : undefined;
}

type HeadingParts = Omit<HeadingLine, "text" | "depth">;

const TITLE_MAX_CHARS = 30;
const NOT_TITLE_ENDINGS = "。；，、…—：:,;.）)」』】";
/** A novel has much speech. */
const BEGINS_OR_ENDS_AS_SPEECH = /^["“”‘’'「『]|["“”‘’'」』]$/;

/** Of a line without numbering: whether it may be a title, and not prose. */
export function looksLikeTitle(line: string): boolean {
  if (line.length > TITLE_MAX_CHARS || BEGINS_OR_ENDS_AS_SPEECH.test(line)) return false;
  return !NOT_TITLE_ENDINGS.includes(line.slice(-1));
}

const WITHOUT_NUMBERING = { volume: null, volumeTitle: null, number: null };

function readChapter({ level, format, numbering, title }: MatchedLine): HeadingParts {
  const number = level === "named" ? undefined : ONLY_NUMBER.exec(numbering)?.[1];
  return { ...WITHOUT_NUMBERING, level, format, number: parseChapterHeadingNumber(number ?? ""), title };
}

function readVolume({ format, numbering, title }: MatchedLine): HeadingParts {
  const volume = numbering.replace(/[^\p{L}\p{N}]+/gu, "");
  const behind = title?.search(CHAPTER_BEHIND_VOLUME) ?? -1;
  const chapter = behind === -1 ? undefined : matchLine(title?.slice(behind) ?? "");
  if (!chapter) return { level: "volume", format, volume, volumeTitle: title, number: null, title };
  return { ...readChapter(chapter), volume, volumeTitle: title?.slice(0, behind).trim() || null };
}

const NUMBERING_MAX_CHARS = 12;
/** What headings are made of, each before its simplified form. */
const TRADITIONAL_PAIRS = "節节話话輯辑冊册聲声後后記记終终傳传錄录開开";
const TRADITIONAL = /[節話輯冊聲後記終傳錄開]/g;
const simplified = (character: string): string => TRADITIONAL_PAIRS.charAt(TRADITIONAL_PAIRS.indexOf(character) + 1);

interface MatchedLine {
  level: HeadingLevel;
  format: string;
  numbering: string;
  title: string | null;
}

function matchLine(text: string): MatchedLine | undefined {
  const patterns = patternsByStart.get(text.charAt(0).replace(TRADITIONAL, simplified));
  // Of most lines no more need be known.
  if (!patterns) return undefined;
  const line = text.slice(0, NUMBERING_MAX_CHARS).replace(TRADITIONAL, simplified) + text.slice(NUMBERING_MAX_CHARS);
  for (const { level, format, shape } of patterns) {
    const match = shape.exec(line);
    if (!match) continue;
    const titleStart = text.length - (match[1]?.length ?? 0);
    const title = (text.length <= HEADING_MAX_CHARS && text.slice(titleStart).trim()) || null;
    const numbering = line.slice(0, titleStart);
    // "第二回，他输了。" is a sentence.
    if (title && /[，,]\s*$/.test(numbering) && SENTENCE_END.test(title)) return undefined;
    if (title && format === ENGLISH_FORMAT && ENGLISH_SENTENCE.test(text)) return undefined;
    return { level: level ?? LEVEL_OF_UNIT.get(UNIT.exec(numbering)?.[0] ?? "") ?? "small", format, numbering, title };
  }
  return undefined;
}
