/*
 * Judges rhythm by how much lengths vary: those of sentences, and those of the runs of text
 * between punctuation marks. Both use the coefficient of variation, deviation divided by mean, so
 * long and short styles are held to the same threshold, and a low value means monotony. The second
 * measure also counts em dashes, which can flag it on their own.
 */
import { populationDeviation, variationCoefficient } from "../text/statistics";
import {
  evidenceFromSentence,
  evidenceFromWholeText,
  L1_THRESHOLDS,
  type L1Evidence,
  type L1Signal,
  skippedSignal,
} from "./signal-records";
import { countProseChars, EM_DASH_CHAR, PUNCTUATION_CHARS_RE } from "./signal-text";

const QUOTED_LENGTHS = 3;
const QUOTED_DASHES = 5;

/** Sentences of nearly one length make prose drone. */
export function computeSentenceLengthCv(sentences: readonly string[]): L1Signal {
  const name = "sentence_length_variance";
  // A single sentence cannot vary and would look perfectly monotonous.
  if (sentences.length < 2) return skippedSignal(name, `句数 ${sentences.length} < 2，方差不可靠，skip`);

  const lengths = sentences.map(countProseChars);
  const value = variationCoefficient(lengths);
  const flagged = value < L1_THRESHOLDS.SENTENCE_LENGTH_CV;
  const variation = value.toFixed(3);
  const deviation = populationDeviation(lengths).toFixed(1);
  // These are the first sentences of the text as samples, not those closest in length. The slice
  // starts at 0, so `index` also fits `lengths`.
  const quotes = sentences
    .slice(0, QUOTED_LENGTHS)
    .map((sentence, index) => evidenceFromSentence(index, `${sentence}（${lengths[index]} 字）`));
  const summary = `句长 CV=${variation}（stddev=${deviation} 字，<${L1_THRESHOLDS.SENTENCE_LENGTH_CV} = 节奏单调）`;
  return {
    name,
    value,
    flagged,
    evidence: flagged ? [...quotes, evidenceFromWholeText(summary)] : [],
    note: `cv=${variation},stddev=${deviation}`,
  };
}

/** Marks at even distances, or more em dashes than people write. */
export function computePunctuationRhythm(text: string, sentences: readonly string[]): L1Signal {
  // Marks side by side, as in "——", leave empty runs between them; dropping these makes them one
  // break.
  const runs = text
    .split(PUNCTUATION_CHARS_RE)
    .filter((run) => run.trim() !== "")
    .map(countProseChars);
  const value = variationCoefficient(runs);
  // With fewer than two runs there is no rhythm to judge, however low the value.
  const isMonotonous = runs.length >= 2 && value < L1_THRESHOLDS.PUNCT_RHYTHM_CV;

  // Splitting at n dashes gives n + 1 parts. A Chinese dash "——" counts as two.
  const dashes = text.split(EM_DASH_CHAR).length - 1;
  const characters = countProseChars(text);
  // A text of marks alone has density 0 and is not flagged for its dashes.
  const dashesPerCharacter = characters === 0 ? 0 : dashes / characters;
  const hasManyDashes = dashesPerCharacter > L1_THRESHOLDS.EM_DASH_PER_CHAR;

  const variation = value.toFixed(3);
  const density = dashesPerCharacter.toFixed(5);
  const evidence: L1Evidence[] = [];
  // Both findings may apply; the dashes then come first in the evidence.
  if (hasManyDashes) {
    const summary = `长破折号密度 ${density}（>${L1_THRESHOLDS.EM_DASH_PER_CHAR}，真人基线接近 0）`;
    evidence.push(...sentencesWithDashes(sentences), evidenceFromWholeText(summary));
  }
  if (isMonotonous) {
    const summary = `标点节奏 CV=${variation}（<${L1_THRESHOLDS.PUNCT_RHYTHM_CV} = 标点节奏单调）`;
    evidence.push(evidenceFromWholeText(summary));
  }
  // `value` is the variation even where only the dashes raise the flag, so it can be flagged at
  // 0.354, above the threshold.
  return {
    name: "punctuation_rhythm",
    value,
    flagged: hasManyDashes || isMonotonous,
    evidence,
    note: `cv=${variation}, emDash=${dashes}（density ${density})`,
  };
}

function sentencesWithDashes(sentences: readonly string[]): L1Evidence[] {
  // Numbering before filtering keeps each sentence's place in the text.
  return [...sentences.entries()]
    .filter(([, sentence]) => sentence.includes(EM_DASH_CHAR))
    .slice(0, QUOTED_DASHES)
    .map(([index, sentence]) =>
      evidenceFromSentence(index, `${sentence}【含长破折号 —，R3 §3.4 ChatGPT hyphen 痕迹】`),
    );
}
