import { isUtf8 } from "node:buffer";

const SAMPLE_BYTES = 4096;

/** The text of a file from any editor, with line feeds as its only line ends. Never fails. */
export function decodeFileToUtf8(bytes: Uint8Array): string {
  return normalizeNewlines(decodeWithLineEnds(bytes));
}

/** CR LF and lone CR become LF. */
export function normalizeNewlines(text: string): string {
  return text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text;
}

/**
 * The byte order of UTF-16 text without a mark, told by the zero bytes of its Latin letters. Chinese text has too
 * few of them and is not recognised.
 */
export function sniffBomlessUtf16(bytes: Uint8Array): "utf-16le" | "utf-16be" | undefined {
  const sample = bytes.subarray(0, SAMPLE_BYTES);
  if (sample.length < 4 || !sample.includes(0)) return undefined;
  let even = 0;
  let odd = 0;
  for (const [offset, byte] of sample.entries()) {
    if (byte !== 0) continue;
    if (offset % 2 === 0) even++;
    else odd++;
  }
  const pairs = Math.floor(sample.length / 2);
  if (odd > 0.6 * pairs && even < 0.1 * pairs) return "utf-16le";
  if (even > 0.6 * pairs && odd < 0.1 * pairs) return "utf-16be";
  return undefined;
}

/** The same with the line ends that the file has. */
export function decodeWithLineEnds(bytes: Uint8Array): string {
  if (startsWith(bytes, 0xef, 0xbb, 0xbf)) return decodeAs("utf-8", bytes);
  if (startsWith(bytes, 0xff, 0xfe)) return decodeAs("utf-16le", bytes);
  if (startsWith(bytes, 0xfe, 0xff)) return decodeAs("utf-16be", bytes);
  const utf16 = sniffBomlessUtf16(bytes);
  if (utf16) return decodeAs(utf16, bytes);
  return isUtf8(bytes) ? decodeAs("utf-8", bytes) : decodeDamaged(bytes);
}

/**
 * In Chinese prose every third character is one of these, simplified or traditional. Read in a wrong encoding, hardly any
 * character is.
 */
const COMMON_HANZI = new Set(
  "的一是不了在人有我他这中大来上国个到说们为子和你地出道也时年得就那要下以生会自着去之过家学对可她里后小么心多天而能好都然没日于起还发成事只作当想看文无开手十用主行方又如前所本见经头面公同三已老从动两长" +
    "這來國個說們為時會著過學對裡裏後麼沒於還發當無開見經頭從動兩長",
);
const COMMON_HANZI_MIN_SHARE = 0.1;
/** GBK with all the characters that it lacks, such as those of rare names. */
const GBK = "gb18030";
const ENCODINGS = ["utf-8", GBK, "big5", "utf-16le", "utf-16be"];
const ENCODING_SAMPLE_BYTES = 256 * 1024;

/** What texts in other languages are full of. Read in a wrong encoding, they have hardly any of it. */
const OTHER_LANGUAGES: readonly { encoding: string; common: ReadonlySet<string> }[] = [
  { encoding: "shift_jis", common: new Set("のにはをたがでてとしれるいもならっかまうくきり") },
  { encoding: "euc-kr", common: new Set("이다는을에가의은로고지도하를") },
];
/** But for six letters it is windows-1252, which Node reads without its quotation marks and dashes. */
const WESTERN = "windows-1254";
/** A few Chinese words without a common character could be anything. */
const OTHER_LANGUAGE_MIN_SIGNS = 10;

/** A text in another encoding has hardly any sign that is one in UTF-8 too. */
const BROKEN_MAX_SHARE = 0.3;
const BROKEN = new Set("\ufffd");

/** Not strict UTF-8: a file in an older encoding, or a UTF-8 file with a few broken bytes, such as one that was cut off. */
function decodeDamaged(bytes: Uint8Array): string {
  const sample = sampleFromFirstHanzi(bytes);
  if (countCommon(decodeAs("utf-8", sample), BROKEN).share < BROKEN_MAX_SHARE) return decodeAs("utf-8", bytes);
  const shares = ENCODINGS.map((encoding) => ({
    encoding,
    share: countCommon(decodeAs(encoding, sample), COMMON_HANZI).share,
  }));
  const likeliest = shares.reduce((best, other) => (other.share > best.share ? other : best));
  if (likeliest.share >= COMMON_HANZI_MIN_SHARE) return decodeAs(likeliest.encoding, bytes);
  const other = OTHER_LANGUAGES.find(({ encoding, common }) => {
    const { count, share } = countCommon(decodeAs(encoding, sample), common);
    return share >= COMMON_HANZI_MIN_SHARE && count >= OTHER_LANGUAGE_MIN_SIGNS;
  });
  if (other) return decodeAs(other.encoding, bytes);
  if (isWestern(sample)) return decodeAs(WESTERN, bytes);

  const gbk = decodeAs(GBK, bytes);
  const utf8 = decodeAs("utf-8", bytes);
  return countReplaced(utf8) < countReplaced(gbk) ? utf8 : gbk;
}

/** From an even place on, so that the two bytes of a UTF-16 character stay together. */
function sampleFromFirstHanzi(bytes: Uint8Array): Uint8Array {
  const first = bytes.findIndex((byte) => byte > 0x7f);
  const start = first - (first % 2);
  return bytes.subarray(start, start + ENCODING_SAMPLE_BYTES);
}

/** The share is that of all characters but those of ASCII. */
function countCommon(text: string, isCommon: ReadonlySet<string>): { count: number; share: number } {
  let count = 0;
  let foreign = 0;
  for (const character of text) {
    if (character <= "\x7f") continue;
    foreign++;
    if (isCommon.has(character)) count++;
  }
  return { count, share: foreign === 0 ? 0 : count / foreign };
}

/**
 * Accented letters and quotation marks stand among letters of ASCII, also where there are few of them. Any other sign takes
 * several bytes.
 */
function isWestern(bytes: Uint8Array): boolean {
  let alone = 0;
  let together = 0;
  let length = 0;
  let letters = 0;
  for (const byte of bytes) {
    if (byte > 0x7f) length++;
    else {
      if (length === 1) alone++;
      else if (length > 1) together++;
      length = 0;
      letters++;
    }
  }
  return alone > together + OTHER_LANGUAGE_MIN_SIGNS || (alone > together * 2 && letters > alone * 4);
}

function decodeAs(encoding: string, bytes: Uint8Array): string {
  return new TextDecoder(encoding).decode(bytes);
}

function countReplaced(text: string): number {
  let count = 0;
  for (let at = text.indexOf("\ufffd"); at !== -1; at = text.indexOf("\ufffd", at + 1)) count++;
  return count;
}

function startsWith(bytes: Uint8Array, ...mark: number[]): boolean {
  return mark.every((byte, at) => bytes[at] === byte);
}
