/*
 * Pins down the draft signals at two levels: single measures called directly on small hand-made
 * input, and the whole report built from them. Several thresholds are tried from both sides with
 * values that can be worked out by hand. Notes and quotes are compared as exact Chinese text, so
 * rewording one in the code fails here. Taggers are stubs with fixed answers, while compression is
 * real gzip.
 */
import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import { sceneGraphSchema } from "../scene-graph/scene-records";
import { computeWordbankDensity, matchWordbankPerSentence } from "./phrase-signals";
import { computeL1SignalReport, type L1SignalInput } from "./prose-signals";
import { computePosgramRepeat } from "./repetition-signals";
import { computePunctuationRhythm, computeSentenceLengthCv } from "./rhythm-signals";
import { evidenceFromWholeText, type L1SignalName } from "./signal-records";
import { splitSentences } from "./signal-text";
import { CLICHE_PHRASES_ZH, CRUTCH_ALL_ZH, FILTER_WORDS_ZH } from "./word-banks";

/**
 * Meets the contract of `CompressedLength`: bytes, gzip, level 9. Another level would shift the
 * ratios against their thresholds.
 */
const compress = (text: string) => gzipSync(text, { level: 9 }).length;
/**
 * Goes through the full report, so the passing on of `deps` is tested along with the measure.
 */
const signalOf = (input: L1SignalInput, name: L1SignalName) =>
  computeL1SignalReport(input).signals.find((signal) => signal.name === name);

test("an empty draft skips what it cannot measure and says why", () => {
  const { signals, hotspots, storyTimeContext } = computeL1SignalReport({});
  // The order of the signals is pinned too. The word banks are measured, not skipped: the word
  // count is at least 1, so no hits give 0 / 1 = 0.
  expect(signals.map(({ name, value, flagged, note }) => [name, value, flagged, note])).toEqual([
    ["posgram_skeleton_repeat", 0, false, "skipped: tagger 未注入（design §10 rollback）"],
    ["cr_pos", 0, false, "skipped: tagger 或 compress 未注入"],
    ["sentence_length_variance", 0, false, "句数 0 < 2，方差不可靠，skip"],
    ["lexical_diversity", 0, false, "空正文 / 无可用 token，skip"],
    ["cliche_ratio", 0, false, "0 hits, density=0.0000"],
    ["crutch_word_density", 0, false, "0 hits, density=0.0000"],
    ["filter_word_density", 0, false, "0 hits, density=0.0000"],
    ["punctuation_rhythm", 0, false, "cv=0.000, emDash=0（density 0.00000)"],
    ["cr_words", 0, false, "skipped: compress 未注入"],
  ]);
  expect(hotspots).toEqual([]);
  expect(storyTimeContext).toBeUndefined();
});

// Compares lengths only: a phrase lost or added is noticed, one exchanged for another is not.
test("the word banks are complete", () => {
  expect([CLICHE_PHRASES_ZH, CRUTCH_ALL_ZH, FILTER_WORDS_ZH].map(({ length }) => length)).toEqual([38, 36, 17]);
});

// The same text gives "突然之间" with one bank and "突然" with the other, as each place yields one
// phrase. The last row needs the escaping: as a bare pattern, `a+b` would not match the text
// "a+b".
test.each([
  ["恐惧油然而生", CLICHE_PHRASES_ZH, ["油然而生"]],
  ["他感觉到了", FILTER_WORDS_ZH, ["感觉"]],
  ["突然之间", CLICHE_PHRASES_ZH, ["突然之间"]],
  ["突然之间", CRUTCH_ALL_ZH, ["突然"]],
  ["a+b", ["a+b", "b"], ["a+b"]],
])("in %j the bank finds each place once", (sentence, bank, hits) => {
  // The first sentence has no hits and so no entry; the second keeps its own index, 1.
  expect(matchWordbankPerSentence(["无", sentence], bank)).toEqual({
    hitsBySentence: new Map([[1, hits]]),
    totalHits: hits.length,
  });
});

test("a density at its threshold passes; above it five sentences are quoted", () => {
  const sentences = Array.from({ length: 7 }, () => "璀璨璀璨");
  // Seven sentences with two hits each make 14 hits: 14 / 2800 is exactly the threshold 0.005, 14
  // / 1000 is 0.014.
  const signalFor = (tokens: number) =>
    computeWordbankDensity("cliche_ratio", sentences, ["璀璨"], tokens, 0.005, "cliché 命中");
  expect(signalFor(2800)).toMatchObject({ value: 0.005, flagged: false, evidence: [] });
  const { evidence } = signalFor(1000);
  // All seven sentences have hits, but only five are quoted, followed by the summary.
  expect(evidence.map(({ location }) => location)).toEqual(["句1", "句2", "句3", "句4", "句5", "全文"]);
  expect(evidence[0]?.quote).toBe("璀璨璀璨【命中：璀璨, 璀璨】");
  expect(evidence[5]?.quote).toBe("cliché 命中：14 命中 / 1000 tokens = 密度 0.0140（>0.005）");
});

test("sentences of one length are flagged, marks alone included", () => {
  expect(computeSentenceLengthCv(["他来了", "她走了"])).toMatchObject({
    value: 0,
    flagged: true,
    evidence: [
      { quote: "他来了（3 字）", location: "句1" },
      { quote: "她走了（3 字）", location: "句2" },
      { quote: "句长 CV=0.000（stddev=0.0 字，<0.3 = 节奏单调）", location: "全文" },
    ],
  });
  // Both lengths are 0 here, so this also holds the coefficient to a number below the threshold:
  // NaN would not be flagged.
  expect(computeSentenceLengthCv(["——", "——"]).flagged).toBe(true);
});

test("em dashes are counted one by one against the length of the text", () => {
  // 2000 prose characters: two dashes give 0.001, above the limit of 0.0008, and one gives 0.0005.
  // The runs of 1000, 500 and 500 vary by 0.354, enough not to be monotonous, so the dashes alone
  // decide the flag.
  const text = (dashes: string) => `${"夜".repeat(1000)}${dashes}${"雨".repeat(500)}，${"风".repeat(500)}`;
  const rhythm = (dashes: string) => computePunctuationRhythm(text(dashes), splitSentences(text(dashes)));
  expect(rhythm("——")).toMatchObject({ flagged: true, note: "cv=0.354, emDash=2（density 0.00100)" });
  expect(rhythm("—").flagged).toBe(false);
});

test("a repeated sequence of word classes is named", () => {
  // The comma is tagged "x" and drops out, which leaves nine words and seven trigrams: n|v|n three
  // times, v|n|n and n|n|v twice each. Four of the seven repeat an earlier one.
  const tags = Array.from("nvnnvnnvn，", (pos) => ({ token: "词", pos: pos === "，" ? "x" : pos }));
  expect(computePosgramRepeat(tags)).toMatchObject({
    value: 4 / 7,
    flagged: true,
    evidence: [evidenceFromWholeText("最高频 POS 3-gram 骨架 [n|v|n] 出现 3 次（共 7 个 trigram，unique 3）")],
  });
  expect(computePosgramRepeat([]).note).toBe("文本过短（0 词级 token < 4），POS-gram 不可靠，skip");
});

test("words are counted by the tagger, and by characters where it finds none", () => {
  const draftText = "雨雨雨雨雨雨";
  // The padded token is trimmed before comparison, so there are two different words among three:
  // 0.667. With an empty tagger the six equal characters count instead: 1 / 6 = 0.167.
  const words = { tagChinese: () => ["雨", " 雨 ", "夜"].map((token) => ({ token, pos: "n" })) };
  expect(signalOf({ draftText, deps: words }, "lexical_diversity")?.note).toBe("ttr=0.667（word-level，tagger 增强）");
  expect(signalOf({ draftText, deps: { tagChinese: () => [] } }, "lexical_diversity")).toMatchObject({
    flagged: true,
    note: "ttr=0.167（char-based fallback，tagger 返空/全标点）",
  });
});

test("a draft that repeats itself compresses too well", () => {
  const deps = { compress };
  expect(signalOf({ draftText: "他推开门，看见了雨。".repeat(50), deps }, "cr_words")?.flagged).toBe(true);
  // The text has 30 bytes, and the 18 bytes of gzip header and trailer alone bring the ratio to
  // 0.6, above the threshold of 0.4.
  expect(signalOf({ draftText: "他推开门，看见了雨。", deps }, "cr_words")?.flagged).toBe(false);
});

test("hotspots gather the signals of a sentence in text order", () => {
  // Lengths that grow by nine keep the sentence lengths from being flagged as monotonous.
  const sentences = Array.from({ length: 10 }, (_, at) => "夜".repeat(at * 9 + 1));
  sentences[1] = "他看见璀璨";
  sentences[9] = "——他看见雨";
  const { hotspots } = computeL1SignalReport({ draftText: sentences.join("。") });
  // One cliché in about 195 estimated words is just above 0.005. Sorted as text, "句10" would come
  // before "句2". Lexical diversity is flagged as well, but it quotes only the whole text and so
  // makes no hotspot.
  expect(hotspots).toEqual([
    { location: "句2", signals: ["cliche_ratio"] },
    { location: "句10", signals: ["punctuation_rhythm"] },
  ]);
});

test("the episode's scenes come in the order in which they happen", () => {
  const scene = (id: string, storyTime: number, chapter: number, pos: number) => ({
    id,
    storyTime,
    episodeId: "e1",
    presentationOrder: { chapter, pos },
  });
  // Two scenes share story time 3 and chapter 1, so `pos` has to settle their order; they are
  // given in the wrong order on purpose.
  const sceneGraph = sceneGraphSchema.parse({
    nodes: [scene("now", 9, 1, 0), scene("later-told", 3, 1, 2), scene("flashback", 3, 1, 1)],
  });
  const { storyTimeContext } = computeL1SignalReport({ sceneGraph, episodeId: "e1" });
  expect(storyTimeContext?.expectedOrder.map(({ id }) => id)).toEqual(["flashback", "later-told", "now"]);
  expect(storyTimeContext?.note).toContain("取本章 3 场");
  // The key itself must be absent, not merely undefined.
  expect(computeL1SignalReport({ sceneGraph })).not.toHaveProperty("storyTimeContext");
});
