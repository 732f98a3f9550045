/** Beyond these, a rewrite changed the passage so much that the judging model is told to look closely. */
export const REVISION_GUARD_L1_THRESHOLDS = {
  LENGTH_RATIO_MIN: 0.5,
  LENGTH_RATIO_MAX: 2,
  NGRAM_SIMILARITY: 0.3,
} as const;

export const NGRAM_SIZE = 3;

/** How much a revision changed a passage. Only a hint: whether it went too far is for the judging model to say. */
export interface RevisionGuardL1Report {
  rangeCheck: {
    lengthRatio: number;
    ngramSimilarity: number;
    flagged: boolean;
    note: string;
  };
}

export function computeRevisionGuardL1({
  beforeText = "",
  afterText = "",
}: {
  beforeText?: string;
  afterText?: string;
}): RevisionGuardL1Report {
  if (beforeText === "" || afterText === "") {
    const lengths = `before=${beforeText.length}字, after=${afterText.length}字`;
    return unflagged(1, 1, `空文本（${lengths}），L1 不 flag → L2 纯语义判`);
  }
  const lengthRatio = afterText.length / beforeText.length;
  const ngramSimilarity = ngramJaccard(beforeText, afterText);
  const { LENGTH_RATIO_MIN, LENGTH_RATIO_MAX, NGRAM_SIMILARITY } = REVISION_GUARD_L1_THRESHOLDS;

  const reasons: string[] = [];
  if (lengthRatio < LENGTH_RATIO_MIN || lengthRatio > LENGTH_RATIO_MAX) {
    const change = lengthRatio < LENGTH_RATIO_MIN ? "缩至" : "膨胀至";
    reasons.push(`lengthRatio=${lengthRatio.toFixed(3)}（${change} ${Math.round(lengthRatio * 100)}%）`);
  }
  if (ngramSimilarity < NGRAM_SIMILARITY) {
    reasons.push(`ngramSim=${ngramSimilarity.toFixed(3)}（<${NGRAM_SIMILARITY} = 改动幅度大）`);
  }
  if (reasons.length === 0) {
    const measures = `lengthRatio=${lengthRatio.toFixed(3)}, ngramSim=${ngramSimilarity.toFixed(3)}`;
    return unflagged(lengthRatio, ngramSimilarity, `${measures}（幅度正常，不 flag）`);
  }
  const note = `幅度 hint：${reasons.join("；")}（聚焦 L2，非越界判定）`;
  return { rangeCheck: { lengthRatio, ngramSimilarity, flagged: true, note } };
}

/** Stands in when the check itself failed. */
export function emptyRevisionGuardL1Report(): RevisionGuardL1Report {
  return unflagged(1, 1, "L1 compute failed → 空 report（降级，L2 纯语义判无幅度 hint）");
}

/** How often each run of three characters occurs. A shorter text is one run. */
export function charNgramCounts(text: string): Map<string, number> {
  const counts = new Map<string, number>();
  if (text === "") return counts;
  for (let at = 0; at === 0 || at + NGRAM_SIZE <= text.length; at++) {
    const gram = text.slice(at, at + NGRAM_SIZE);
    counts.set(gram, (counts.get(gram) ?? 0) + 1);
  }
  return counts;
}

/** The share of runs that two texts have in common, repeats counted. With nothing to compare they are alike. */
export function ngramJaccard(a: string, b: string): number {
  if (a === "" || b === "") return 1;
  const countsOfB = charNgramCounts(b);
  let shared = 0;
  for (const [gram, count] of charNgramCounts(a)) shared += Math.min(count, countsOfB.get(gram) ?? 0);
  return shared / (ngramTotal(a) + ngramTotal(b) - shared);
}

function ngramTotal(text: string): number {
  return Math.max(1, text.length - NGRAM_SIZE + 1);
}

function unflagged(lengthRatio: number, ngramSimilarity: number, note: string): RevisionGuardL1Report {
  return { rangeCheck: { lengthRatio, ngramSimilarity, flagged: false, note } };
}
