/*
 * Builds the report on a draft: cuts the text once into sentences and, if a tagger is given, into
 * tagged words, then hands these to every measure that needs them. The sentences quoted by flagged
 * signals are then gathered into hotspots. Independently of the draft, the scenes of the episode
 * are put in story order when both a scene graph and an episode are known.
 */
import { selectScenesForEpisode } from "../scene-graph/scene-queries";
import type { SceneGraph } from "../scene-graph/scene-records";
import { computeWordbankDensity } from "./phrase-signals";
import {
  type CompressedLength,
  computeCrPos,
  computeCrWords,
  computeLexicalDiversity,
  computePosgramRepeat,
} from "./repetition-signals";
import { computePunctuationRhythm, computeSentenceLengthCv } from "./rhythm-signals";
import {
  isFromSentence,
  L1_THRESHOLDS,
  type L1Hotspot,
  type L1Signal,
  type L1SignalName,
  type L1SignalReport,
  type StoryTimeContext,
  type TaggedToken,
} from "./signal-records";
import { estimateTokenCount, splitSentences } from "./signal-text";
import { CLICHE_PHRASES_ZH, CRUTCH_WORDS_ZH, FILTER_WORDS_ZH } from "./word-banks";

/**
 * Everything is optional: a missing draft is measured as an empty text.
 */
export interface L1SignalInput {
  draftText?: string;
  sceneGraph?: SceneGraph;
  episodeId?: string;
  /** Signals that need a missing one are skipped and say so. */
  deps?: {
    /**
     * Also changes the word densities: its words replace the estimated count they are divided by.
     */
    tagChinese?: (text: string) => TaggedToken[];
    compress?: CompressedLength;
  };
}

/** Signs of mechanical prose in a draft, with quotes, for a reviewing model to judge. */
export function computeL1SignalReport(input: L1SignalInput): L1SignalReport {
  const { draftText: text = "", sceneGraph, episodeId, deps = {} } = input;
  const { tagChinese, compress } = deps;
  const { CLICHE_DENSITY, CRUTCH_DENSITY, FILTER_DENSITY } = L1_THRESHOLDS;

  const sentences = splitSentences(text);
  const tags = tagChinese?.(text);
  // One denominator for all three word banks, so their densities can be compared. It is never 0.
  const words = estimateTokenCount(text, tags);
  // The order is kept in the report, and it also orders the names within a hotspot.
  const signals = [
    computePosgramRepeat(tags),
    computeCrPos(tags, compress),
    computeSentenceLengthCv(sentences),
    computeLexicalDiversity(text, tags),
    computeWordbankDensity("cliche_ratio", sentences, CLICHE_PHRASES_ZH, words, CLICHE_DENSITY, "cliché 命中"),
    computeWordbankDensity("crutch_word_density", sentences, CRUTCH_WORDS_ZH.all, words, CRUTCH_DENSITY, "crutch 命中"),
    computeWordbankDensity("filter_word_density", sentences, FILTER_WORDS_ZH, words, FILTER_DENSITY, "filter 命中"),
    computePunctuationRhythm(text, sentences),
    computeCrWords(text, compress),
  ];
  const storyTimeContext = computeStoryTimeContext(sceneGraph, episodeId);
  // Spreading undefined adds nothing, so without a context the key is left out.
  return { signals, hotspots: hotspotsOf(signals), ...(storyTimeContext && { storyTimeContext }) };
}

export function computeStoryTimeContext(
  sceneGraph: SceneGraph | undefined,
  episodeId: string | undefined,
): StoryTimeContext | undefined {
  // An empty episode id counts as missing, too.
  if (!sceneGraph || !episodeId) return undefined;
  // A difference of 0 is falsy and passes the decision on to the next key: story time, then
  // chapter, then position.
  const expectedOrder = selectScenesForEpisode(sceneGraph, episodeId).sort(
    (one, other) =>
      one.storyTime - other.storyTime ||
      one.presentationOrder.chapter - other.presentationOrder.chapter ||
      one.presentationOrder.pos - other.presentationOrder.pos,
  );
  const note = `L1 仅做结构查询：取本章 ${expectedOrder.length} 场，按 storyTime/presentationOrder 排序作 L2 context。全 fold（draft 段落 → scene 映射 → 序失配机械检测）需场景切分（未建），defer 给 L2 语义判定（design §4）。`;
  return { episodeId, expectedOrder, fullFoldDeferred: true, note };
}

/** The quoted sentences in text order, each with the signals that quote it. */
function hotspotsOf(signals: readonly L1Signal[]): L1Hotspot[] {
  // Signals quote only their first few sentences, so a sentence without a hotspot may still have
  // hits.
  const signalsByLocation = new Map<string, Set<L1SignalName>>();
  for (const { name, evidence } of signals) {
    // Evidence on the whole text has to go: its location holds no number to sort by.
    for (const { location } of evidence.filter(isFromSentence)) {
      const names = signalsByLocation.get(location) ?? new Set();
      signalsByLocation.set(location, names.add(name));
    }
  }
  return [...signalsByLocation]
    .map(([location, names]) => ({ location, signals: [...names] }))
    .sort((one, other) => sentenceNumber(one) - sentenceNumber(other));
}

/**
 * Drops the leading "句": "句10" gives 10, which sorts after 2 as a number but not as text.
 */
function sentenceNumber({ location }: L1Hotspot): number {
  return Number(location.slice(1));
}
