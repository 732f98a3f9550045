import { compareCodeUnits } from "@tessary/shared-contracts";
import { readSharedText, type SharedText } from "../../../ground/text-thread/shared-text";
import type { TextJob } from "../../../ground/text-thread/text-job";
import { DECON_P1A_STOP_CHARS, DECON_P1A_STOP_WORDS } from "./stop-words";

const DECON_P1A_NGRAM_MIN_COUNT = 5;
const DECON_P1A_NAMING_MIN_COUNT = 1;
const DECON_P1A_DIALOGUE_MIN_COUNT = 2;

export interface NameCandidate {
  name: string;
  /** How often each way of looking found it; 0 where that was too rarely to count. */
  ngramCount: number;
  namingCount: number;
  dialogueCount: number;
}

export interface NameCandidates {
  /** The most frequent first. */
  candidates: NameCandidate[];
  /** How many more there were. */
  truncated: number;
}

export const totalCountOf = ({ ngramCount, namingCount, dialogueCount }: NameCandidate): number =>
  ngramCount + namingCount + dialogueCount;

/** A long novel takes seconds. */
export const nameCandidatesJob: TextJob<{ text: SharedText; maxCandidates: number }, NameCandidates> = {
  name: "names that a novel may hold",
  *answers({ text, maxCandidates }) {
    yield buildDeconNameCandidates(readSharedText(text), maxCandidates);
  },
};

/** What may be a name, by its frequency and by the words around it. Most of it is none: that is for the model to say. */
export function buildDeconNameCandidates(text: string, maxCandidates: number): NameCandidates {
  const byName = new Map<string, NameCandidate>();
  const add = (counts: ReadonlyMap<string, number>, field: Exclude<keyof NameCandidate, "name">) => {
    for (const [name, count] of counts) {
      const candidate = byName.get(name) ?? { name, ngramCount: 0, namingCount: 0, dialogueCount: 0 };
      candidate[field] = count;
      byName.set(name, candidate);
    }
  };
  add(countNgramCandidates(text, DECON_P1A_NGRAM_MIN_COUNT), "ngramCount");
  add(countNamingCandidates(text, DECON_P1A_NAMING_MIN_COUNT), "namingCount");
  add(countDialogueCandidates(text, DECON_P1A_DIALOGUE_MIN_COUNT), "dialogueCount");

  const ranked = [...byName.values()].sort(
    (a, b) => totalCountOf(b) - totalCountOf(a) || compareCodeUnits(a.name, b.name),
  );
  const candidates = ranked.slice(0, Math.max(0, maxCandidates));
  return { candidates, truncated: ranked.length - candidates.length };
}

const IDEOGRAPH = "[\\u3400-\\u4DBF\\u4E00-\\u9FFF]";
const STOP_CHAR = `[${[...DECON_P1A_STOP_CHARS].join("")}]`;
const CJK_RUN_RE = new RegExp(`(?:(?!${STOP_CHAR})${IDEOGRAPH}){2,}`, "g");
const NGRAM_LENGTHS = [2, 3, 4];

/**
 * Pieces of two to four characters. A piece is never more frequent than the shorter ones in it, so those that are too rare
 * need not be counted: a long novel has millions of them.
 */
export function countNgramCandidates(text: string, minCount: number): Map<string, number> {
  const runs = text.match(CJK_RUN_RE) ?? [];
  const kept = new Map<string, number>();
  let shorter: ReadonlyMap<string, number> | undefined;
  for (const length of NGRAM_LENGTHS) {
    const counts = new Map<string, number>();
    for (const run of runs) {
      for (let at = 0; at + length <= run.length; at++) {
        if (shorter && !shorter.has(run.slice(at, at + length - 1))) continue;
        const piece = run.slice(at, at + length);
        counts.set(piece, (counts.get(piece) ?? 0) + 1);
      }
    }
    shorter = atLeast(counts, minCount);
    for (const [piece, count] of shorter) if (!DECON_P1A_STOP_WORDS.has(piece)) kept.set(piece, count);
  }
  return kept;
}

const NAMING_VERB_RE = new RegExp(
  `(?:名叫|叫做|唤作|唤做|名为|称之为|称为|绰号|诨号|道号|法号|外号|人称|自称)[「『“"]?(${IDEOGRAPH}{2,4})`,
  "g",
);
const ORDINAL_SUFFIX_2_RE = new RegExp(`(${IDEOGRAPH}[二三四五六七八九十])`, "g");
const ORDINAL_SUFFIX_3_RE = new RegExp(`(${IDEOGRAPH}{2}[二三四五六七八九十])`, "g");
const PREFIX_NAME_RE = new RegExp(`([老小阿]${IDEOGRAPH})`, "g");

/** 名叫张三, 张三, 阿福. Each pattern looks for itself, and all add up. */
export function countNamingCandidates(text: string, minCount: number): Map<string, number> {
  const counts = new Map<string, number>();
  countMatches(text, NAMING_VERB_RE, passesStopFilter, counts);
  for (const pattern of [ORDINAL_SUFFIX_2_RE, ORDINAL_SUFFIX_3_RE, PREFIX_NAME_RE]) {
    countMatches(text, pattern, passesOrdinalStopFilter, counts);
  }
  return atLeast(counts, minCount);
}

// The order of the verbs decides which one is taken for a longer name.
const POST_QUOTE_RE = new RegExp(
  `[」”』][，,。！!？?\\s]{0,2}(${IDEOGRAPH}{1,4})` +
    "(?:冷笑道|沉声道|低声道|开口道|回应道|说道|问道|喊道|叫道|答道|骂道|叹道|说|道|问|喊|叫|答|骂|笑)",
  "g",
);
const PRE_QUOTE_RE = new RegExp(
  `(${IDEOGRAPH}{1,4})(?:冷笑道|沉声道|低声道|开口道|说道|问道|喊道|叫道|答道|骂道|笑道|说|道|问|喊|叫|答|骂)` +
    "[：:，,]?\\s*[「‘“『]",
  "g",
);

/** Who speaks, behind a quotation or before one. */
export function countDialogueCandidates(text: string, minCount: number): Map<string, number> {
  const counts = new Map<string, number>();
  for (const pattern of [POST_QUOTE_RE, PRE_QUOTE_RE]) countMatches(text, pattern, passesStopFilter, counts);
  return atLeast(counts, minCount);
}

export function passesStopFilter(text: string): boolean {
  return !DECON_P1A_STOP_WORDS.has(text) && ![...text].some((character) => DECON_P1A_STOP_CHARS.has(character));
}

/** For names whose other characters are numerals: some of these are stop characters. */
export function passesOrdinalStopFilter(text: string): boolean {
  return !DECON_P1A_STOP_WORDS.has(text) && !DECON_P1A_STOP_CHARS.has(text.charAt(0));
}

function countMatches(
  text: string,
  pattern: RegExp,
  isTaken: (name: string) => boolean,
  counts: Map<string, number>,
): void {
  for (const [, name = ""] of text.matchAll(pattern)) {
    if (isTaken(name)) counts.set(name, (counts.get(name) ?? 0) + 1);
  }
}

function atLeast(counts: Map<string, number>, minCount: number): Map<string, number> {
  for (const [name, count] of counts) if (count < minCount) counts.delete(name);
  return counts;
}
