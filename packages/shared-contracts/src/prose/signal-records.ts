import type { SceneSelection } from "../scene-graph/scene-queries";

// These records go to the reviewing model as JSON: names and texts are what its instructions speak of.

/** A word as the tagger cut it. Tags are only compared with each other, but "x" marks what is no word. */
export interface TaggedToken {
  token: string;
  pos: string;
}

export interface L1Evidence {
  quote: string;
  /** "全文", or "句" and the number of the sentence, counted from 1. */
  location: string;
}

export type L1SignalName =
  | "posgram_skeleton_repeat"
  | "cr_pos"
  | "sentence_length_variance"
  | "lexical_diversity"
  | "cliche_ratio"
  | "crutch_word_density"
  | "filter_word_density"
  | "punctuation_rhythm"
  | "cr_words";

export interface L1Signal {
  name: L1SignalName;
  value: number;
  /** A hint to look closer, not a verdict. */
  flagged: boolean;
  /** Empty unless flagged. */
  evidence: L1Evidence[];
  note: string;
}

/** A sentence that flagged signals point at. */
export interface L1Hotspot {
  location: string;
  signals: L1SignalName[];
}

export interface StoryTimeContext {
  episodeId: string;
  /** The episode's scenes in the order in which they happen. */
  expectedOrder: SceneSelection[];
  /** The draft itself is not compared with that order. */
  fullFoldDeferred: true;
  note: string;
}

export interface L1SignalReport {
  signals: L1Signal[];
  hotspots: L1Hotspot[];
  storyTimeContext?: StoryTimeContext;
}

/** A value equal to its threshold is not flagged. */
export const L1_THRESHOLDS = {
  POSGRAM_REPEAT_RATIO: 0.15,
  CR_POS: 0.45,
  SENTENCE_LENGTH_CV: 0.3,
  LEXICAL_DIVERSITY: 0.2,
  CLICHE_DENSITY: 0.005,
  CRUTCH_DENSITY: 0.03,
  FILTER_DENSITY: 0.025,
  PUNCT_RHYTHM_CV: 0.3,
  EM_DASH_PER_CHAR: 0.0008,
  CR_WORDS: 0.4,
} as const;

const WHOLE_TEXT = "全文";

export function evidenceFromWholeText(quote: string): L1Evidence {
  return { quote, location: WHOLE_TEXT };
}

/** `index` counts from 0. */
export function evidenceFromSentence(index: number, quote: string): L1Evidence {
  return { quote, location: `句${index + 1}` };
}

export function isFromSentence(evidence: L1Evidence): boolean {
  return evidence.location !== WHOLE_TEXT;
}

/** A signal that could not be measured; the note says why. */
export function skippedSignal(name: L1SignalName, note: string): L1Signal {
  return { name, value: 0, flagged: false, evidence: [], note };
}
