/*
 * Measures repetition in three ways: recurring sequences of word classes, how well the text or its
 * word classes compress, and the share of different words. Each measure first returns a skipped
 * signal if its tools or its text are insufficient, then compares its value with a threshold and
 * quotes a summary only when flagged. The directions differ: a high trigram repeat is suspicious,
 * but so are a low compression ratio and a low diversity.
 */
import { evidenceFromWholeText, L1_THRESHOLDS, type L1Signal, skippedSignal, type TaggedToken } from "./signal-records";
import { proseChars, wordsOf, wordTagsOf } from "./signal-text";

/** Gives the length in bytes of the text compressed with gzip at level 9, for which the thresholds were found. */
export type CompressedLength = (text: string) => number;

/**
 * Four words give two trigrams, the fewest among which one can repeat another.
 */
const SHORTEST_SKELETON = 4;

/** The same sequence of word classes over and over: sentences from one mould. */
export function computePosgramRepeat(tags: readonly TaggedToken[] | undefined): L1Signal {
  const name = "posgram_skeleton_repeat";
  // Only a missing tagger ends here; one that found nothing gives an empty list and is reported as
  // too short a text.
  if (!tags) return skippedSignal(name, "skipped: tagger 未注入（design §10 rollback）");
  const classes = wordTagsOf(tags).map(({ pos }) => pos);
  if (classes.length < SHORTEST_SKELETON) {
    return skippedSignal(
      name,
      `文本过短（${classes.length} 词级 token < ${SHORTEST_SKELETON}），POS-gram 不可靠，skip`,
    );
  }

  // `slice(2)` shifts the index: `at` is the place of the first word of the trigram, `third` that
  // of the word two further on. Trigrams overlap, so n words give n - 2.
  const trigrams = classes.slice(2).map((third, at) => `${classes[at]}|${classes[at + 1]}|${third}`);
  const counts = new Map<string, number>();
  for (const trigram of trigrams) counts.set(trigram, (counts.get(trigram) ?? 0) + 1);
  // Without a start value `reduce` throws on an empty list; the length check above rules that out.
  // On a tie the trigram seen first stays.
  const [commonest, repeats] = [...counts].reduce((top, entry) => (entry[1] > top[1] ? entry : top));

  // The share of trigrams that repeat an earlier one: 7 trigrams of 3 kinds give 4 / 7. It is 0
  // when all differ and never reaches 1.
  const value = (trigrams.length - counts.size) / trigrams.length;
  const flagged = value > L1_THRESHOLDS.POSGRAM_REPEAT_RATIO;
  const summary = `最高频 POS 3-gram 骨架 [${commonest}] 出现 ${repeats} 次（共 ${trigrams.length} 个 trigram，unique ${counts.size}）`;
  return {
    name,
    value,
    flagged,
    evidence: flagged ? [evidenceFromWholeText(summary)] : [],
    note: `repeatRatio=${value.toFixed(3)}（>${L1_THRESHOLDS.POSGRAM_REPEAT_RATIO} flagged）`,
  };
}

/**
 * Compresses the word classes without the words, so sentences of the same build show up even when
 * their vocabulary differs.
 */
export function computeCrPos(
  tags: readonly TaggedToken[] | undefined,
  compress: CompressedLength | undefined,
): L1Signal {
  const name = "cr_pos";
  if (!tags || !compress) return skippedSignal(name, "skipped: tagger 或 compress 未注入");
  const classes = wordTagsOf(tags).map(({ pos }) => pos);
  if (classes.length < SHORTEST_SKELETON) {
    return skippedSignal(name, `文本过短（${classes.length} token < ${SHORTEST_SKELETON}），CR:PoS 不可靠，skip`);
  }

  // The blanks keep neighbouring tags apart and count in the length on both sides of the ratio.
  const value = compressionRatio(classes.join(" "), compress);
  const flagged = value < L1_THRESHOLDS.CR_POS;
  const ratio = value.toFixed(3);
  const summary = `POS 序列压缩比 ${ratio}（<${L1_THRESHOLDS.CR_POS} = 骨架重复可压缩）`;
  return { name, value, flagged, evidence: flagged ? [evidenceFromWholeText(summary)] : [], note: `crPos=${ratio}` };
}

/**
 * Takes the text as it is, with punctuation and white space, and needs no tagger.
 */
export function computeCrWords(text: string, compress: CompressedLength | undefined): L1Signal {
  const name = "cr_words";
  if (!compress) return skippedSignal(name, "skipped: compress 未注入");
  // Without this check an empty text would get ratio 0, which is below the threshold and would be
  // flagged.
  if (text.trim() === "") return skippedSignal(name, "空正文，skip");

  const value = compressionRatio(text, compress);
  const flagged = value < L1_THRESHOLDS.CR_WORDS;
  const ratio = value.toFixed(3);
  const summary = `正文压缩比 ${ratio}（<${L1_THRESHOLDS.CR_WORDS} = 高度可压缩 = 重复泔水 hint）`;
  return { name, value, flagged, evidence: flagged ? [evidenceFromWholeText(summary)] : [], note: `crWords=${ratio}` };
}

/**
 * The ratio tends to fall as a text grows, since words recur; the length is not corrected for.
 */
export function computeLexicalDiversity(text: string, tags: readonly TaggedToken[] | undefined): L1Signal {
  const name = "lexical_diversity";
  const { ratio: value, source } = computeTtr(text, tags);
  if (value === undefined) return skippedSignal(name, "空正文 / 无可用 token，skip");

  const flagged = value < L1_THRESHOLDS.LEXICAL_DIVERSITY;
  const ratio = value.toFixed(3);
  // Tells a tagger that was not given from one that ran but left no words; both fall back to
  // characters.
  const withoutWords = tags ? "char-based fallback，tagger 返空/全标点" : "char-based 退化，tagger 未注入";
  const summary = `词汇多样性 TTR=${ratio}（<${L1_THRESHOLDS.LEXICAL_DIVERSITY} = 词汇贫乏高危，R3 §6.1）`;
  return {
    name,
    value,
    flagged,
    evidence: flagged ? [evidenceFromWholeText(summary)] : [],
    note: `ttr=${ratio}（${source === "word" ? "word-level，tagger 增强" : withoutWords}）`,
  };
}

/** The share of different words among all words, or of characters where no words are known. */
export function computeTtr(
  text: string,
  tags: readonly TaggedToken[] | undefined,
): { ratio: number | undefined; source: "word" | "char" | "empty" } {
  const words = wordsOf(tags ?? []);
  if (words.length > 0) return { ratio: new Set(words).size / words.length, source: "word" };
  // Spreading goes by code points, so a rare character stored as a surrogate pair counts once.
  const characters = [...proseChars(text)];
  if (characters.length > 0) return { ratio: new Set(characters).size / characters.length, source: "char" };
  return { ratio: undefined, source: "empty" };
}

/**
 * Bytes, to match the unit of `CompressedLength`. Common Han characters take three bytes each, so
 * `text.length` would make their ratio about three times as large.
 */
export function utf8ByteLength(text: string): number {
  return new TextEncoder().encode(text).length;
}

/**
 * Small means repetitive. Very short texts can exceed 1, because the gzip frame outweighs what is
 * saved.
 */
function compressionRatio(text: string, compress: CompressedLength): number {
  const length = utf8ByteLength(text);
  return length === 0 ? 0 : compress(text) / length;
}
