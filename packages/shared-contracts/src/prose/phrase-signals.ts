import { escapeRegExp } from "../text/escape-reg-exp";
import { evidenceFromSentence, evidenceFromWholeText, type L1Signal, type L1SignalName } from "./signal-records";

const QUOTED_SENTENCES = 5;

/** How often phrases of a bank stand in the text, per word. */
export function computeWordbankDensity(
  name: L1SignalName,
  sentences: readonly string[],
  bank: readonly string[],
  tokenCount: number,
  threshold: number,
  evidenceLabel: string,
): L1Signal {
  const { hitsBySentence, totalHits } = matchWordbankPerSentence(sentences, bank);
  const value = tokenCount === 0 ? 0 : totalHits / tokenCount;
  const flagged = value > threshold;
  const density = value.toFixed(4);
  const quotes = [...hitsBySentence]
    .slice(0, QUOTED_SENTENCES)
    .map(([index, phrases]) => evidenceFromSentence(index, `${sentences[index]}【命中：${phrases.join(", ")}】`));
  const summary = `${evidenceLabel}：${totalHits} 命中 / ${tokenCount} tokens = 密度 ${density}（>${threshold}）`;
  return {
    name,
    value,
    flagged,
    evidence: flagged ? [...quotes, evidenceFromWholeText(summary)] : [],
    note: `${totalHits} hits, density=${density}`,
  };
}

/** The phrases found, by the index of their sentence. Where several begin at one place, the first in the bank counts. */
export function matchWordbankPerSentence(
  sentences: readonly string[],
  bank: readonly string[],
): { hitsBySentence: Map<number, string[]>; totalHits: number } {
  const hitsBySentence = new Map<number, string[]>();
  let totalHits = 0;
  // A single character stands in too many other words to mean anything.
  const phrases = bank.filter((phrase) => phrase.length >= 2);
  if (phrases.length === 0) return { hitsBySentence, totalHits };

  const anyPhrase = new RegExp(phrases.map(escapeRegExp).join("|"), "g");
  for (const [index, sentence] of sentences.entries()) {
    const hits = sentence.match(anyPhrase);
    if (!hits) continue;
    hitsBySentence.set(index, [...hits]);
    totalHits += hits.length;
  }
  return { hitsBySentence, totalHits };
}
