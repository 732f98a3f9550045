/**
 * Works out the numbers that a Word file leaves to be counted, by regular expressions over its
 * numbering and style XML. `createWordNumbering` reads both once and returns a function that finds
 * a paragraph's list and level, first in its own properties and then through its style, advances
 * the count and fills the pattern of the level by way of `written`. Counts and restarts not yet
 * used live on between calls, so a paragraph asked for twice would be counted twice.
 */
interface Level {
  start: number;
  format: string;
  /** "第%1章": each figure stands for the number of that level. */
  text: string;
}

interface List {
  levels: ReadonlyMap<number, Level>;
  /** Where the author has a level count anew, by level. */
  restarts: Map<number, number>;
}

interface Place {
  listId: string;
  level: number;
}

/** What stands before a paragraph although nobody has typed it, by the properties of the paragraph. */
export type NumberOfParagraph = (properties: string) => string;

/** A list of Markdown counts like this, whatever its inner lists do. */
const isPlainList = (levels: ReadonlyMap<number, Level>): boolean => {
  const { format, text } = levels.get(0) ?? {};
  return format === "decimal" && text === "%1.";
};
const HAS_WORDS = /\p{L}/u;

/**
 * Word counts by itself where the author has numbered headings or typed "一、", and the numbers are nowhere in the text. To be
 * asked for all paragraphs in their order. `areListsKept` leaves a list that counts "1." to the converter.
 */
export function createWordNumbering(numbering: string, styles: string, areListsKept = true): NumberOfParagraph {
  const lists = readLists(numbering);
  if (lists.size === 0) return () => "";
  const placeOfStyle = readStyles(styles);
  // Keyed by the map of levels itself and not by the list's id: lists made from the same abstract
  // list hold the same map, and so count on together.
  const counts = new Map<ReadonlyMap<number, Level>, number[]>();

  return (properties) => {
    const own = /<w:numPr>.*?<\/w:numPr>/s.exec(properties)?.[0] ?? "";
    const style = placeOfStyle(settingOf(properties, "pStyle"));
    // A paragraph's own list wins even if its id is not among the lists: it then gets no number,
    // and the list of its style is not tried.
    const listId = settingOf(own, "numId") ?? style?.listId;
    const list = listId === undefined ? undefined : lists.get(listId);
    const at = Number(settingOf(own, "ilvl") ?? style?.level ?? 0);
    const level = list?.levels.get(at);
    if (!list || !level) return "";

    const { levels, restarts } = list;
    // Cutting off the deeper levels makes them start again: after [2, 3], a paragraph at level 0
    // leaves [3], and the next one at level 1 begins anew.
    const numbers = (counts.get(levels) ?? []).slice(0, at + 1);
    numbers[at] = restarts.get(at) ?? (numbers[at] ?? level.start - 1) + 1;
    // A restart holds for one paragraph. Left in place, it would give the same number to all that
    // follow at this level.
    restarts.delete(at);
    counts.set(levels, numbers);
    // Decided after the counting, so that a number left out here still moves the count. One that
    // comes from a style is written even in a plain list.
    const isKept = areListsKept && own !== "" && isPlainList(levels) && !HAS_WORDS.test(level.text);
    if (level.text.trim() === "" || isKept) return "";
    // An outer level that no paragraph has counted yet shows its start value, so a chapter before
    // any volume still reads "第一-1章".
    const numberAt = (place: number) => {
      const { format = "", start = 1 } = levels.get(place) ?? {};
      return written(numbers[place] ?? start, format);
    };
    const count = level.text.replace(/%(\d)/g, (_, place) => numberAt(Number(place) - 1)).trim();
    return /[、，．）】]$/.test(count) ? count : `${count} `;
  };
}

const SETTINGS = ["pStyle", "basedOn", "numId", "ilvl", "start", "numFmt", "lvlText"] as const;
type Setting = (typeof SETTINGS)[number];
/**
 * The space required behind the name keeps "start" from matching `w:startOverride`.
 */
const PATTERNS = new Map(SETTINGS.map((name) => [name, new RegExp(`<w:${name} (?:[^>]* )?w:val="([^"]*)"`)]));

const settingOf = (xml: string, name: Setting): string | undefined => PATTERNS.get(name)?.exec(xml)?.[1];

function readLists(xml: string): Map<string, List> {
  const levelsByAbstractId = new Map<string, ReadonlyMap<number, Level>>();
  for (const [, id = "", list = ""] of xml.matchAll(
    /<w:abstractNum [^>]*w:abstractNumId="(\d+)"[^>]*>(.*?)<\/w:abstractNum>/gs,
  )) {
    const levels = [...list.matchAll(/<w:lvl [^>]*w:ilvl="(\d)"[^>]*>(.*?)<\/w:lvl>/gs)].map(
      ([, level, content = ""]): [number, Level] => {
        const format = settingOf(content, "numFmt") ?? "";
        // In its font an "o" is a circle, and an "l" a dot.
        const text = format === "bullet" ? "" : (settingOf(content, "lvlText") ?? "");
        return [Number(level), { start: Number(settingOf(content, "start") ?? 1), format, text }];
      },
    );
    levelsByAbstractId.set(id, new Map(levels));
  }
  const lists = xml.matchAll(/<w:num [^>]*w:numId="(\d+)"[^>]*>\s*<w:abstractNumId w:val="(\d+)" ?\/>(.*?)<\/w:num>/gs);
  return new Map(
    [...lists].map(([, id = "", abstractId = "", overrides = ""]) => {
      const restarts = overrides.matchAll(/<w:lvlOverride w:ilvl="(\d)"[^>]*>\s*<w:startOverride w:val="(\d+)"/g);
      return [
        id,
        {
          levels: levelsByAbstractId.get(abstractId) ?? new Map(),
          restarts: new Map([...restarts].map(([, level, number]) => [Number(level), Number(number)])),
        },
      ];
    }),
  );
}

function readStyles(xml: string): (styleId: string | undefined) => Place | undefined {
  const styles = new Map<string, { place?: Place; basedOn?: string }>();
  for (const [, id = "", style = ""] of xml.matchAll(/<w:style [^>]*w:styleId="([^"]*)"[^>]*>(.*?)<\/w:style>/gs)) {
    const listId = settingOf(style, "numId");
    const place = listId === undefined ? undefined : { listId, level: Number(settingOf(style, "ilvl") ?? 0) };
    styles.set(id, { place, basedOn: settingOf(style, "basedOn") });
  }
  return (styleId) => {
    const seen = new Set<string>();
    // The nearest style with a list wins, and its level comes with it. `seen` ends the walk where
    // styles are based on each other in a circle.
    for (let id = styleId; id !== undefined && !seen.has(id); id = styles.get(id)?.basedOn) {
      const { place } = styles.get(id) ?? {};
      if (place) return place;
      seen.add(id);
    }
    return undefined;
  };
}

const HANZI_FORMATS = /^(?:chinese|japanese|taiwanese|ideograph)/;
const HANZI_DIGITS = "零一二三四五六七八九";
const HANZI_UNITS = ["", "十", "百", "千"];

/**
 * Must fall in value, with pairs like "cm" in their place, for `romanOf` to take the largest that
 * fits: 1994 gives m, cm, xc, iv.
 */
const ROMAN_DIGITS: readonly (readonly [string, number])[] = [
  ["m", 1000],
  ["cm", 900],
  ["d", 500],
  ["cd", 400],
  ["c", 100],
  ["xc", 90],
  ["l", 50],
  ["xl", 40],
  ["x", 10],
  ["ix", 9],
  ["v", 5],
  ["iv", 4],
  ["i", 1],
];

function written(number: number, format: string): string {
  if (format === "none") return "";
  if (/^upper/.test(format)) return written(number, format.replace("upper", "lower")).toUpperCase();
  // Behind "z" comes "aa".
  if (format === "lowerLetter") return String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));
  if (format === "lowerRoman") return romanOf(number);
  if (/Circle/.test(format) && number <= 20) return String.fromCharCode("①".charCodeAt(0) + number - 1);
  // `HANZI_UNITS` reaches to thousands, hence the limit. Formats not known here come out as plain
  // digits.
  return HANZI_FORMATS.test(format) && number <= 9999 ? hanziOf(number) : String(number);
}

function romanOf(number: number): string {
  let rest = Math.min(number, 9999);
  let roman = "";
  for (const [digits, value] of ROMAN_DIGITS) {
    for (; rest >= value; rest -= value) roman += digits;
  }
  return roman;
}

/**
 * 1010 becomes 一千零一十零 and loses its last 零; 12 becomes 一十二 and then 十二. The last 零 goes only with
 * a character before it, so that 0 stays 零.
 */
function hanziOf(number: number): string {
  const digits = [...String(number)].map(Number);
  return digits
    .map((digit, at) => (digit === 0 ? "零" : HANZI_DIGITS.charAt(digit) + HANZI_UNITS[digits.length - 1 - at]))
    .join("")
    .replace(/零+/g, "零")
    .replace(/(.)零$/, "$1")
    .replace(/^一十/, "十");
}
