/**
 * Turns the number of a chapter heading, in ASCII, full-width or Chinese characters, into an
 * integer. Chinese digits alone are read by position; with units among them, a walk over the
 * characters adds up their values. What cannot be read, or is too large to be exact, becomes null.
 */
export const HANZI_NUMERAL_CLASS = "一二三四五六七八九十百千万亿零〇两兩廿卅壹贰叁肆伍陆柒捌玖拾佰仟萬";

/** Of a name such as "第3章雨夜", where no gap shows that it is a heading. The first group is the number. */
export const CHAPTER_HEADING_NUM_RE = new RegExp(
  `^[【[]?第\\s*([0-9０-９]+|[${HANZI_NUMERAL_CLASS}]{1,8})\\s*[卷部章回节集话幕场篇辑册]`,
);

/**
 * A row's index is the value of its characters, so the order matters.
 */
const DIGITS_BY_VALUE = ["零〇", "一壹", "二两兩贰", "三叁", "四肆", "五伍", "六陆", "七柒", "八捌", "九玖"];
const CN_DIGITS = new Map(DIGITS_BY_VALUE.flatMap((digits, value) => [...digits].map((digit) => [digit, value])));
const CN_UNITS = new Map(
  ["十拾", "百佰", "千仟", "万萬"].flatMap((units, power) => [...units].map((unit) => [unit, 10 ** (power + 1)])),
);
const CN_TENS = new Map([
  ["廿", 20],
  ["卅", 30],
]);
const TEN_THOUSAND = 10_000;

/** Null where the text is no number that a chapter can have. */
export function parseChapterHeadingNumber(raw: string): number | null {
  const text = raw.replace(/[０-９]/g, (digit) => String.fromCharCode(digit.charCodeAt(0) - 0xfee0));
  if (/^[0-9]+$/.test(text)) return safeInteger(Number(text));

  const digits = Array.from(text, (character) => CN_DIGITS.get(character));
  // "一九九八" is read by position as 1998. An empty text gives 0 and thus null.
  const value = digits.includes(undefined) ? valueWithUnits(text) : Number(digits.join(""));
  return value === null || value === 0 ? null : safeInteger(value);
}

const safeInteger = (value: number): number | null => (Number.isSafeInteger(value) ? value : null);

/**
 * "一万二千三百零五" puts 10000 into `total` and 2300 into `section` and leaves 5 pending: 12305.
 */
function valueWithUnits(text: string): number | null {
  let total = 0;
  let section = 0;
  let pending = 0;
  for (const character of text) {
    const digit = CN_DIGITS.get(character);
    const unit = CN_UNITS.get(character);
    if (digit !== undefined) {
      pending = digit;
    } else if (unit === TEN_THOUSAND) {
      total += (section + pending) * unit;
      section = 0;
      pending = 0;
    } else if (unit !== undefined) {
      // A unit without a digit counts once: "十二" is 10 + 2.
      section += (pending || 1) * unit;
      pending = 0;
    } else if (CN_TENS.has(character)) {
      section += CN_TENS.get(character) ?? 0;
      pending = 0;
    } else {
      return null;
    }
  }
  return total + section + pending;
}
